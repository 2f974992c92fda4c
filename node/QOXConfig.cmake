# find_package(QOX) gives the target QOX::QOX. The installed tree may be moved.
if(NOT TARGET QOX::QOX)
  get_filename_component(QOX_PREFIX "${CMAKE_CURRENT_LIST_DIR}/../../.." ABSOLUTE)
  add_library(QOX::QOX SHARED IMPORTED)
  set_target_properties(QOX::QOX PROPERTIES
    IMPORTED_LOCATION "${QOX_PREFIX}/lib/libQOX.so.@PROJECT_VERSION@"
    IMPORTED_SONAME "libQOX.so.@PROJECT_VERSION_MAJOR@"
    INTERFACE_COMPILE_DEFINITIONS _DEFAULT_SOURCE
    INTERFACE_INCLUDE_DIRECTORIES "${QOX_PREFIX}/include/qox")
endif()
