// Makes raised and lowered characters searchable, which documents mark as in "CO_2" and "10^{−5}".

/** Longer words are read from their end only, or a page of genes would take minutes. */
const MARKED = /([\p{sc=Latin}\p{sc=Greek}\d]{0,30})([\^_])(?:\{([^{}]*)\}|(\d(?!\d)|[^\d\s{}](?![\p{L}\d])))/gu

/** Both texts and queries are written like this, so the search finds "CO₂" by "CO2" and "km²" by "km2". */
export const joinScripts = (text: string) =>
  text.replace(MARKED, (_, base: string, sign: string, braced?: string, single?: string) => {
    const script = braced ?? single ?? ""
    // A mark behind a longer word leads to a footnote.
    if (/\p{L}{4}/u.test(base)) return `${base} ${script}`
    return base + script
  })

const SENTENCE_END = /\n|。|\.(?=\s)/
const NOTE = /(?<=[\d\p{Lu}])\^/u

/**
 * A mark can also lead to a footnote behind a number or a short name. Returns these sentences once more without marks, so
 * that "126 patients" is found in "126^3 patients".
 */
export const withoutNotes = (text: string) =>
  text
    .split(SENTENCE_END)
    .filter((sentence) => NOTE.test(sentence))
    .map((sentence) => sentence.replace(/\^(?:\{[^{}]*\}|[^\s{}])/gu, ""))
    .join("\n")
