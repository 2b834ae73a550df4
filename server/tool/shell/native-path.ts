import { Shell } from "#server/project/shell/shell.ts"
import { windowsPath } from "#server/runtime/file/path.ts"
import { Process } from "#server/runtime/process/process.ts"

/** Converts a path of Git Bash on Windows ("/c/papers", "/tmp") to one for Node. Other paths stay as they are. */
export async function nativePath(shell: string, text: string, platform = process.platform) {
  if (platform !== "win32" || !Shell.posix(shell) || !/^\/(?!\/)/.test(text)) return text
  const path = windowsPath(text, platform)
  return path === text ? ((await cygpath(shell, text)) ?? text) : path
}

async function cygpath(shell: string, text: string) {
  const printed = await Process.text([shell, "-lc", 'cygpath -w -- "$1"', "_", text], { nothrow: true })
  return (printed.code === 0 && printed.text.split("\n", 1)[0]?.trim()) || undefined
}
