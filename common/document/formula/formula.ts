// Writes the formulas of office files in LaTeX.

import { readPairs, symbolsOf } from "#common/document/formula/symbols.ts"
import { lower, raise } from "#common/document/raised.ts"
import { child, children, type TextOverride, type XmlElement } from "#common/document/xml.ts"

interface Structure {
  /** Returns the content of the part with this name. */
  part: (name: string) => string
  parts: (name: string) => string[]
  /** Returns undefined if the property is absent, and then its default applies. */
  property: (name: string) => string | undefined
}

/** The commands of accents and braces. Accents are written as characters that join a letter, or as their own. */
const COVERS = new Map(
  readPairs(
    `\u0300 grave \u0301 acute ´ acute \u0302 hat ^ hat ˆ hat \u0303 tilde ~ tilde ˜ tilde \u0304 bar \u0305 bar ¯ bar
    ‾ bar \u0306 breve ˘ breve \u0307 dot ˙ dot \u0308 ddot ¨ ddot \u030a mathring \u030c check ˇ check \u20d7 vec → vec
    \u20d6 overleftarrow ← overleftarrow \u20e1 overleftrightarrow \u20db dddot ⏞ overbrace ⏟ underbrace \u0332 underline _ underline`
  )
)

/** By the names of Word's elements. Those that are missing here, such as boxes, are only their content. */
const STRUCTURES: Record<string, (structure: Structure) => string> = {
  f({ part, property }) {
    if (property("type") === "noBar") return `{${part("num")} \\atop ${part("den")}}`
    return `\\frac{${part("num")}}{${part("den")}}`
  },
  rad: ({ part }) => `\\sqrt${part("deg") && `[${part("deg")}]`}{${part("e")}}`,
  sSup: ({ part }) => baseOf(part("e")) + raisePrime(part("sup")),
  sSub: ({ part }) => baseOf(part("e")) + lower(part("sub")),
  sSubSup: ({ part }) => baseOf(part("e")) + lower(part("sub")) + raisePrime(part("sup")),
  sPre: ({ part }) => `{}${lower(part("sub"))}${raise(part("sup"))}${part("e")}`,
  nary: ({ part, property }) =>
    `${signOf(property("chr") ?? "∫").trimEnd()}${lower(part("sub"))}${raise(part("sup"))} ${part("e")}`,
  func: ({ part }) => `${part("fName")} ${part("e")}`,
  limLow: ({ part }) => setLimit("under", part("lim"), part("e")),
  limUpp: ({ part }) => setLimit("over", part("lim"), part("e")),
  acc: ({ part, property }) => cover("over", property("chr") ?? "ˆ", part("e")),
  bar: ({ part, property }) => `\\${property("pos") === "top" ? "overline" : "underline"}{${part("e")}}`,
  borderBox: ({ part }) => `\\boxed{${part("e")}}`,
  groupChr({ part, property }) {
    const sign = property("chr") ?? "⏟"
    const side = property("pos") === "top" ? "over" : "under"
    return cover(side, COVERS.has(sign) ? sign : signOf(sign).trimEnd(), part("e"))
  },
  phant: ({ part, property }) => (/^(0|false|off)$/.test(property("show") ?? "") ? "" : part("e")),
  d({ parts, property }) {
    const [open, close] = [property("begChr") ?? "(", property("endChr") ?? ")"].map((bracket) =>
      signOf(bracket === "∣" ? "|" : bracket)
    )
    const content = parts("e").join(signOf(property("sepChr") ?? "|"))
    const isTall = content.includes("{") || open === "" || close === ""
    // Only some brackets can grow, and those of Chinese texts can't.
    return isTall && !/[^ -~]|\\text/.test(`${open}${close}`)
      ? `\\left${open || "."}${content}\\right${close || "."}`
      : `${open}${content}${close}`
  },
  m: ({ parts }) => `\\begin{matrix}${parts("mr").join(" \\\\ ")}\\end{matrix}`,
  mr: ({ parts }) => parts("e").join(" & "),
  eqArr({ parts }) {
    // Behind the last sign stands the number of the equation.
    const rows = parts("e").map((row) => /^(.*)\\#(.*)$/s.exec(row)?.slice(1) ?? [row])
    const numbers = rows.flatMap(([, number]) => number ?? [])
    // Word aligns the rows at this sign.
    const texts = rows.map(([row = ""]) => row.replaceAll("\\&", rows.length > 1 ? "&" : ""))
    const array = texts.length === 1 ? texts.join("") : `\\begin{aligned}${texts.join(" \\\\ ")}\\end{aligned}`
    return array + numbers.map((number) => `\\tag{${number.replace(/^\((.*)\)$/s, "$1")}}`).join("")
  }
}

/** Stands for a formula that only the program can read with which it was made. */
export const UNREADABLE_FORMULA = "$…$"

/** Returns the formula between these signs, or nothing if it is an empty placeholder. */
export const formulaText = (formula: XmlElement, signs: "$" | "$$", overrideText: TextOverride) =>
  toFormula(latexOf(formula, overrideText), signs)

export function toFormula(latex: string, signs: "$" | "$$") {
  const tidy = latex
    // The blank behind a command is only needed before a letter.
    .replace(/(\\[a-zA-Z]+) +(?![a-zA-Z ])/g, "$1")
    // LaTeX raises only the first digit of 3^24, but readers may see it otherwise.
    .replace(/([_^])(\d)(?=\d)/g, "$1{$2}")
    .replace(/ {2,}/g, " ")
    .trim()
  return tidy && signs + tidy + signs
}

function latexOf(element: XmlElement, overrideText: TextOverride): string {
  const { name } = element
  if (name.endsWith("Pr")) return ""
  if (name === "r") return runLatex(element)
  const contentOf = (part: XmlElement) => latexOf(part, overrideText)
  const inner = () => element.children.map(contentOf).join("")
  const replacement = overrideText(element, inner)
  if (replacement !== undefined) return replacement
  const properties = child(element, `${name}Pr`)
  const parts = (wanted: string) => children(element, wanted).map(contentOf)
  const structure: Structure = {
    part: (wanted) => parts(wanted).join("").trim(),
    parts,
    property(wanted) {
      const property = child(properties, wanted)
      return property && (property.attributes["val"] ?? "")
    }
  }
  return STRUCTURES[name]?.(structure) ?? inner()
}

function runLatex(run: XmlElement) {
  const properties = children(run, "rPr").flatMap((each) => each.children)
  const valueOf = (name: string) => properties.find((each) => each.name === name)?.attributes["val"]
  const font = { isText: properties.some(({ name }) => name === "nor"), script: valueOf("scr"), style: valueOf("sty") }
  return run.children
    .map(({ name, text }) => (name === "br" ? String.raw` \\ ` : name === "t" ? symbolsOf(text, font) : ""))
    .join("")
}

/** Braces around a base that has an index of its own already. */
export const baseOf = (base: string) => (/[_^]/.test(base) ? `{${base}}` : base)

/** An apostrophe is raised by itself. */
const raisePrime = (text: string) => (/^'+$/.test(text) ? text : raise(text))

/** Only operators and braces take a limit as an index. */
export function setLimit(side: "over" | "under", limit: string, base: string) {
  if (!/^\\[a-zA-Z]+(\{.*\})?$/s.test(base)) return cover(side, limit, base)
  return base + (side === "under" ? lower(limit) : raise(limit))
}

function cover(side: "over" | "under", sign: string, content: string) {
  const command = COVERS.get(sign)
  if (command && command.startsWith("under") === (side === "under")) return `\\${command}{${content}}`
  return `\\${side}set{${sign}}{${content}}`
}

const signOf = (character: string) => symbolsOf(character, { isText: false })
