# cmake -D library=FILE -D copy=FILE -D source=FILE -P mesh_library.cmake: puts the node library
# beside the core and tells the core, in a source file of its own, to load no other.
file(SHA256 ${library} digest)
file(COPY_FILE ${library} ${copy})
file(WRITE ${source} "namespace torvale {
extern const char* const kMeshLibraryDigest;
const char* const kMeshLibraryDigest = \"${digest}\";
}  // namespace torvale
")
