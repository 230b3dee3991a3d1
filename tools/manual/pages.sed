# Pages: examples and identifiers of classes become links, the project's own name and plain words don't.
s,\[`([^`]+)`\]\(examples/,[\1](@ref ,g
s,`(CLSID_\w+)`,<code>@ref \1</code>,g
s,^(# .*)?Tessarin,\1%Tessarin,
s,\b(JSON|Band)\b,%\1,g
