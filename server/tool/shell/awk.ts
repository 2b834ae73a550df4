// Recognizes awk programs that only compute and print: they run no commands, and read and write no other files.

/** All other words of awk that do more than compute are longer. */
const name = String.raw`\b(?:[a-z]{1,5}\d?|BEGIN|END|FILENAME|N[RF]|FNR|O?FS|O?RS|delete|length|printf)\b(?!\s*\()`
const call = String.raw`\b(?:for|g?sub|if|index|int|length|log|match|printf?|split|sprintf|sqrt|substr|to(?:low|upp)er)(?=\s*\()`
const number = String.raw`(?<![\w.])[\d.]+(?![\w.])`
const text = String.raw`"(?:[^"\\\n]|\\[^\n])*"`
/** After these signs, a slash can't divide. In brackets, it ends the pattern only for some versions of awk. */
const pattern = String.raw`(?<=(?:^|[{};(,!~&|\n])[ \t]*)/(?:[^/\\[\n]|\\[^\n]|\[\^?[^^\\[\]/\n][^\\[\]/\n]*\])+/`
/** After these words and signs, a slash can't begin a pattern, and the last one can't either. */
const division = String.raw`/(?:(?<=(?:\d|\]|\b(?:[a-z]|count|sum|total|N[RF]))[ \t]*/)|(?![^]*/))`
const sign = String.raw`[-+*%^!~?:,;=<>$&()[\]{}]|\|\|`

const token = new RegExp([name, call, number, text, pattern, division, sign, String.raw`\s+`].join("|"), "gy")

/** What begins with "-" could be an option, such as that for a program in a file. */
export function isHarmlessAwk(program: string) {
  const tokens = program.match(token) ?? []
  if (program.startsWith("-") || tokens.join("") !== program) return false
  const open: string[] = []
  return tokens.every((one, index) => {
    if (one === "(" || one === "{") open.push(one)
    if (one === ")" || one === "}") return open.pop() === (one === ")" ? "(" : "{")
    // In parentheses and conditions, it compares. After `print`, it writes a file.
    return one !== ">" || open.at(-1) !== "{" || tokens[index + 1] === "="
  })
}
