# README and ARCHITECTURE: examples and identifiers of classes become links, the project's own name doesn't.
s,\[`([^`]+)`\]\(examples/,[\1](@ref ,g
s,`(CLSID_\w+)`,<code>@ref \1</code>,g
s,^(# .*)?Tessarin,\1%Tessarin,
