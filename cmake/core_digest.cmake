# cmake -D core=FILE -D source=FILE -D manifest=FILE -P core_digest.cmake: tells the helper service,
# in a source file of its own, and the GUI, in the manifest beside it, which core they belong to.
file(SHA256 ${core} digest)
file(WRITE ${source} "extern const char* const kCoreDigest;\nconst char* const kCoreDigest = \"${digest}\";\n")
file(WRITE ${manifest} "{\"coreSha256\": \"${digest}\"}\n")
