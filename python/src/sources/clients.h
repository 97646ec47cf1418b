// The Python classes of the providers of market data, and the functions of the module that ask one by its id.
#pragma once

#include "python/src/toolkit/classes.h"
#include "sources/providers.h"

namespace torvex::python {

template <>
const ClassRow& class_row<Binance>();
template <>
const ClassRow& class_row<Okx>();
template <>
const ClassRow& class_row<Kraken>();
template <>
const ClassRow& class_row<Coinbase>();
template <>
const ClassRow& class_row<Yahoo>();
template <>
const ClassRow& class_row<CoinGecko>();
template <>
const ClassRow& class_row<BinanceVision>();
template <>
const ClassRow& class_row<BinanceFutures>();

Functions source_functions();

}  // namespace torvex::python
