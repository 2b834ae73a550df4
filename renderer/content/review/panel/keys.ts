import { isComposing } from "#renderer/kit/keyboard.ts"

/** Handles the keys of a filter field above a list of files. The highlight stops at both ends. */
export function applyFileListKeyDown(
  event: KeyboardEvent,
  files: readonly string[],
  highlighted: string | undefined,
  options: { onHighlight: (path: string) => void; onSelect: (path: string) => void }
) {
  if (files.length === 0 || isComposing(event)) return
  const index = highlighted === undefined ? -1 : files.indexOf(highlighted)
  const last = files.length - 1
  if (event.key === "Enter") options.onSelect(highlighted ?? files[0]!)
  else if (event.key === "ArrowDown") options.onHighlight(files[Math.min(index + 1, last)]!)
  else if (event.key === "ArrowUp") options.onHighlight(files[index < 0 ? last : Math.max(index - 1, 0)]!)
  else return
  event.preventDefault()
}
