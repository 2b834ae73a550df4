// Writes a line in a simpler form that is harmless only if the line is: 'echo "now $(date)"' as 'echo "now 0"; date',
// "diff <(ls a) b" as "diff output b; ls a", and "LC_ALL=C sort a" as "sort a".

const code = String.raw`((?:[^()"'$\x60\\\n]|"[^"$\x60\\\n]*"|'[^'\n]*')+)`
const command = String.raw`\$\(${code}\)`
const sum = String.raw`\$\(\([\d +*/%-]+\)\)`
const start = String.raw`(?<=(?:^|[;&|\n])\s*)`
const text = String.raw`[^"$\x60\\]|\\[^]|\$(?!\()`

/** Reads a line as the shells do, so that a quotation mark can't be taken for another one. */
const pieces = new RegExp(
  [
    String.raw`${start}(?:LC_ALL|LANG)=[\w.-]+\s`,
    String.raw`${start}echo (?:"(?:${text}|${sum}|${command})*"|${sum})(?=\s*(?:[;&|\n]|$))`,
    `"(?:${text})*"`,
    "'[^']*'",
    String.raw`(?<=\s)<\(${code}\)(?!\S)`,
    String.raw`[^"'\\]|\\[^]`
  ].join("|"),
  "gy"
)
const parts = new RegExp(`${sum}|(?:\\$|^<)\\(${code}\\)`, "g")

/** Returns the line as it is if the commands in it aren't understood, or change the folder. */
export function simplifyLine(line: string) {
  const found = line.match(pieces) ?? []
  if (found.join("") !== line) return line
  const commands: string[] = []
  const rest = found.map((piece) => {
    if (/^L\w+=/.test(piece)) return ""
    if (!/^(echo |<\()/.test(piece)) return piece
    return piece.replace(parts, (_, inner?: string) => {
      if (inner !== undefined) commands.push(inner)
      return piece.startsWith("<") ? "output" : "0"
    })
  })
  return commands.some((one) => /cd|chdir|(push|pop)d/.test(one)) ? line : [rest.join(""), ...commands].join("; ")
}
