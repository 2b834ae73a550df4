// Reads fonts whose characters are signs in place of letters.

import { codePoint } from "dingbat-to-unicode"

/** The font of formula editors that has what Symbol lacks. */
const MT_EXTRA: Record<string, string> = { K: "…", L: "⋯", M: "⋮", N: "⋰", O: "⋱", h: "ℏ", l: "ℓ", v: "\u20d7" }

/** What TeX and older programs take for check marks and bullets, from the code 0x21 on. */
const DINGBATS = [
  "✁✂✃✄☎✆✇✈✉☛☞✌✍✎✏✐✑✒✓✔✕✖✗✘✙✚✛✜✝✞✟✠✡✢✣✤✥✦✧★✩✪✫✬✭✮✯✰✱✲✳✴✵✶✷✸✹✺✻✼✽✾✿❀❁❂❃❄❅❆❇❈❉❊❋●❍■❏❐❑❒▲▼◆❖◗❘❙❚❛❜❝❞",
  " ❨❩❪❫❬❭❮❯❰❱❲❳❴❵".padEnd(34),
  "❡❢❣❤❥❦❧♣♦♥♠①②③④⑤⑥⑦⑧⑨⑩❶❷❸❹❺❻❼❽❾❿➀➁➂➃➄➅➆➇➈➉➊➋➌➍➎➏➐➑➒➓➔→↔↕➘➙➚➛➜➝➞➟➠➡➢➣➤➥➦➧➨➩➪➫➬➭➮➯ ➱➲➳➴➵➶➷➸➹➺➻➼➽➾"
].join("")

/** Programs write the codes of these fonts as they are, or from U+F000 on. */
export function fromSymbolFont(code: number, font = "Symbol") {
  const original = code > 0 ? String.fromCodePoint(code) : ""
  const ownCode = code >= 0xf000 ? code - 0xf000 : code
  if (font === "Dingbats") return DINGBATS[ownCode - 0x21]?.trim() || original
  if (font === "MT Extra") return MT_EXTRA[String.fromCodePoint(ownCode)] ?? original
  return codePoint(font, ownCode)?.string ?? original
}
