import { isImage, type Prompt, promptText, textPart } from "#renderer/prompt/state/parts.ts"

/** Appends a suggestion to the user's text. Replaces the `previous` suggestion if the user hasn't changed it. */
export function withSuggestion(prompt: Prompt, suggestion: string, previous: string | undefined): Prompt {
  const inline = prompt.filter((part) => !isImage(part))
  const last = inline.at(-1)
  const [partsBefore, lastText] = last?.type === "text" ? [inline.slice(0, -1), last.content] : [inline, ""]
  const typedText = previous && lastText.endsWith(previous) ? lastText.slice(0, -previous.length) : lastText
  const start = promptText(partsBefore).length
  const separator = /(^|\n)$/.test(promptText(partsBefore) + typedText) ? "" : "\n"
  return [...partsBefore, textPart(typedText + separator + suggestion, start), ...prompt.filter(isImage)]
}
