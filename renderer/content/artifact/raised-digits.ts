const PLAIN = "0123456789-"

/** Returns the characters that look like raised or lowered digits, for previews that can't shift a text. */
export const toShiftedDigits = (text: string, isRaised: boolean) =>
  text.replace(/[\d-]/g, (digit) => (isRaised ? "⁰¹²³⁴⁵⁶⁷⁸⁹⁻" : "₀₁₂₃₄₅₆₇₈₉₋")[PLAIN.indexOf(digit)]!)
