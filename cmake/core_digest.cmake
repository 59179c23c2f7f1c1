# cmake -D core=FILE -D script_worker=FILE -D source=FILE -D manifest=FILE -P core_digest.cmake: tells
# the helper service, in a source file of its own, and the GUI, in the manifest beside it, which core
# they belong to, and the helper also which program for scripts.
file(SHA256 ${core} digest)
file(SHA256 ${script_worker} script_worker_digest)
file(WRITE ${source} "extern const char* const kCoreDigest;
const char* const kCoreDigest = \"${digest}\";
extern const char* const kScriptWorkerDigest;
const char* const kScriptWorkerDigest = \"${script_worker_digest}\";
")
file(WRITE ${manifest} "{\"coreSha256\": \"${digest}\"}\n")
