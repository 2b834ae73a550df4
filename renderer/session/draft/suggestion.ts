import { isImage, type Prompt, promptText, textPart } from "#renderer/prompt/state/parts.ts"

/** Appends a suggestion to the user's text. Replaces the `previous` suggestion if the user hasn't changed it. */
export function withSuggestion(prompt: Prompt, suggestion: string, previous: string | undefined): Prompt {
  const inline = prompt.filter((part) => !isImage(part))
  const last = inline.at(-1)
  const [before, tail] = last?.type === "text" ? [inline.slice(0, -1), last.content] : [inline, ""]
  const typed = previous && tail.endsWith(previous) ? tail.slice(0, -previous.length) : tail
  const start = promptText(before).length
  const gap = /(^|\n)$/.test(promptText(before) + typed) ? "" : "\n"
  return [...before, textPart(typed + gap + suggestion, start), ...prompt.filter(isImage)]
}
