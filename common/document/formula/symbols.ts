// Writes the characters of a formula in LaTeX.

/** The commands of the symbols that LaTeX doesn't accept as characters. */
const COMMANDS = new Map(
  readPairs(`α alpha β beta γ gamma δ delta ε varepsilon ϵ epsilon ζ zeta η eta θ theta ϑ vartheta ι iota κ kappa λ lambda μ mu
  µ mu ν nu ξ xi π pi ϖ varpi ρ rho ϱ varrho σ sigma ς varsigma τ tau υ upsilon φ varphi ϕ phi χ chi ψ psi ω omega
  Γ Gamma Δ Delta ∆ Delta Θ Theta Λ Lambda Ξ Xi Π Pi Σ Sigma Υ Upsilon Φ Phi Ψ Psi Ω Omega
  ∑ sum ∏ prod ∐ coprod ∫ int ∬ iint ∭ iiint ∮ oint ⋃ bigcup ⋂ bigcap ⋁ bigvee ⋀ bigwedge ⨁ bigoplus ⨂ bigotimes
  × times ÷ div ± pm ∓ mp · cdot ⋅ cdot ∙ cdot ∘ circ • bullet ⋆ star ⊕ oplus ⊖ ominus ⊗ otimes ⊙ odot
  ≤ le ≥ ge ≠ ne ≈ approx ≡ equiv ∼ sim ≃ simeq ≅ cong ∝ propto ≪ ll ≫ gg ≺ prec ≻ succ ⩽ leqslant ⩾ geqslant
  ∈ in ∉ notin ∋ ni ⊂ subset ⊃ supset ⊆ subseteq ⊇ supseteq ∪ cup ∩ cap ∅ emptyset ∖ setminus
  ∀ forall ∃ exists ∄ nexists ¬ neg ∧ wedge ∨ vee ∴ therefore ∵ because ⊢ vdash ⊨ models ⊤ top ⊥ perp
  ∥ | ‖ | ∣ mid ∠ angle △ triangle □ square ∞ infty ∂ partial ∇ nabla √ surd
  → to ← leftarrow ↔ leftrightarrow ⇒ Rightarrow ⇐ Leftarrow ⇔ Leftrightarrow ⟶ longrightarrow ⟹ Longrightarrow
  ⇌ rightleftharpoons ↦ mapsto ↑ uparrow ↓ downarrow ↗ nearrow ↘ searrow … ldots ⋯ cdots ⋮ vdots ⋱ ddots
  ℏ hbar ℓ ell ℜ Re ℑ Im ℵ aleph ⟨ langle ⟩ rangle \u3008 langle \u3009 rangle \u2329 langle \u232a rangle ⌊ lfloor ⌋ rfloor ⌈ lceil ⌉ rceil
  ℝ mathbb{R} ℕ mathbb{N} ℤ mathbb{Z} ℚ mathbb{Q} ℂ mathbb{C} { { } } # # $ $ % % & & \\ backslash ~ sim`).map(
    ([symbol, command]) => [symbol, `\\${command}${/[a-z]$/i.test(command) ? " " : ""}`] as const
  )
)
const FUNCTIONS = new Set(
  `arccos arcsin arctan arg cos cosh cot coth csc deg det dim exp gcd hom inf ker lg lim liminf limsup ln log max min Pr
  sec sin sinh sup tan tanh`.split(/\s+/)
)
/** By the names of Word's alphabets. */
const ALPHABETS = new Map([
  ["double-struck", "mathbb"],
  ["script", "mathcal"],
  ["fraktur", "mathfrak"]
])
const STYLES = new Map([
  ["b", "mathbf"],
  ["bi", "boldsymbol"]
])

/** In a text, these signs have commands of their own. The others only need a backslash. */
const TEXT_COMMANDS: Partial<Record<string, string>> = {
  "\\": "textbackslash ",
  "^": "textasciicircum ",
  "~": "textasciitilde "
}

interface Font {
  isText: boolean
  /** An alphabet of Word, such as "script". */
  script?: string | undefined
  /** "p" is upright, "b" is bold, "i" is italic and "bi" is both. */
  style?: string | undefined
}

export function symbolsOf(text: string, { isText, script = "", style = "" }: Font): string {
  if (isText && /\S/.test(text)) return toText(text)
  const alphabet = ALPHABETS.get(script) ?? STYLES.get(style)
  return (
    text
      // Word may write italic letters, and the d of integrals, as characters of their own.
      .replace(/[\u2145-\u2149\u{1d400}-\u{1d7ff}]/gu, (letter) => letter.normalize("NFKC"))
      // Invisible operators.
      .replace(/[\u2061-\u2064\u200b]/g, "")
      .replaceAll("\u2212", "-")
      .replaceAll("′", "'")
      .replace(/[\p{Script=Han}，。、；：（）]+|\p{Script=Latin}+|[^\p{Script=Latin}0-9]/gu, (symbols) => {
        if (/\p{Script=Han}/u.test(symbols)) return `\\text{${symbols}}`
        if (!/\p{Script=Latin}/u.test(symbols)) {
          const command = COMMANDS.get(symbols) ?? symbols
          return STYLES.has(style) && /\p{Script=Greek}/u.test(symbols) ? `\\boldsymbol{${command.trim()}}` : command
        }
        if (alphabet) return `\\${alphabet}{${symbols}}`
        if (style !== "p") return symbols
        return FUNCTIONS.has(symbols) ? `\\${symbols} ` : `\\mathrm{${symbols}}`
      })
  )
}

/** LaTeX has operators only outside of texts. */
const toText = (text: string) =>
  `\\text{${text.replace(/[\\^~#$%&_{}]/g, (sign) => `\\${TEXT_COMMANDS[sign] ?? sign}`)}}`
    .replace(/[\u2200-\u22ff\u2a00-\u2aff]+/g, (signs) => `}${symbolsOf(signs, { isText: false })}\\text{`)
    .replaceAll("\\text{}", "")

/** Reads a table that is written as words: "α alpha β beta". */
export function readPairs(table: string) {
  return Array.from(table.matchAll(/(\S+)\s+(\S+)/g), ([, first = "", second = ""]) => [first, second] as const)
}
