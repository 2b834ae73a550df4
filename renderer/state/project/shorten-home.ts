import { pathKey } from "#renderer/kit/path-key.ts"

/** Shows a path in the home directory as one that begins with "~". */
export function shortenHome(directory: string, home: string | undefined) {
  const path = pathKey(directory)
  const root = pathKey(home ?? "")
  return root && (path === root || path.startsWith(`${root}/`)) ? `~${path.slice(root.length)}` : directory
}
