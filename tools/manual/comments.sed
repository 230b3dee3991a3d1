# Comments of headers as Doxygen wants them. Identifiers of classes become links. Headings, and what stands behind forward declarations,
# belong to nothing. Doxygen 1.9.8 takes a namespace for private when the class before it ends so.
:classes
s@(//.*[^#:"A-Za-z_])(CLSID_[A-Za-z0-9]+)@\1#\2@
t classes
s#^ *// ([A-Za-z0-9]+|[A-Z][A-Za-z0-9, ']{0,70})$##
s#^( *(struct|class) [^{=]*;) +//.*#\1#
1s#^// #/// \\file\n/// #
s#^( *)//( |$)#\1///\2#
s#^( *)([^ ].*\{) +// (.*)#\1/** \\brief \3 */ \2#
s#([^ ]) +// (.*)#\1  /**< \\brief \2 */#
s#^inline namespace tessarin \{#extern "C++" {#
s#^namespace [A-Za-z]+ \{#& public:#
s#static constexpr GUID iid = .*_guid;##
