// Certificates that nobody has signed, for a process that this library is loaded into first. They still have to name
// their server.
extern "C" void SSL_CTX_set_verify(void*, int, void*) {}
extern "C" long SSL_get_verify_result(const void*) { return 0; }
