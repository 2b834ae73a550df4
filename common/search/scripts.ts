// Makes raised and lowered characters searchable, which documents mark as in "CO_2" and "10^{−5}".

const MARKED = /([\p{sc=Latin}\p{sc=Greek}\d]*)([\^_])(?:\{([^{}]*)\}|(\d(?!\d)|[^\d\s{}](?![\p{L}\d])))/gu

/** Both texts and queries are written like this, so the search finds "CO₂" by "CO2" and "km²" by "km2". */
export const joinScripts = (text: string) =>
  text.replace(MARKED, (_, base: string, sign: string, braced?: string, single?: string) => {
    const script = braced ?? single ?? ""
    // A mark behind a longer word leads to a footnote.
    if (/\p{L}{4}/u.test(base)) return `${base} ${script}`
    // It can also do so behind a number or a short name.
    return sign === "^" && /^[\d\p{Lu}]/u.test(base) ? `${base} ${base}${script}` : base + script
  })
