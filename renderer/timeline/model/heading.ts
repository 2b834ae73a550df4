/** In order of precedence: an HTML heading, "# text", underlined text, and a line that is entirely bold. */
const headingForms = [
  /<h[1-6](?:\s[^>]*)?>([\s\S]*?)<\/h[1-6]>/i,
  /^[ \t]{0,3}#{1,6}[ \t]+(.+?)(?:[ \t]#+)?[ \t]*$/m,
  /^(.+)\n(?:=+|-+)[ \t]*$/m,
  /^[ \t]*(?:\*\*|__)(.+)(?:\*\*|__)[ \t]*$/m
]

/** Finds the heading of a reasoning text, which says what the model is thinking about. */
export function reasoningHeading(reasoning: string) {
  // Models sometimes get stuck writing spaces, on which the patterns would backtrack for seconds.
  const text = reasoning.replace(/\r\n?/g, "\n").replace(/(?<=\S)[ \t]{2,}/g, " ")
  for (const [index, form] of headingForms.entries()) {
    const found = form.exec(text)?.[1] ?? ""
    const heading = cleanHeading(index === 0 ? found.replace(/<[^>]*>/g, " ").replace(/\s+/g, " ") : found)
    if (heading) return heading
  }
  return undefined
}

const cleanHeading = (text: string) =>
  text
    .replace(/`([^`]+)`/g, "$1")
    .replace(/\[([^\]]+)\]\([^)]*\)/g, "$1")
    .replace(/[*_~]/g, "")
    .trim()
