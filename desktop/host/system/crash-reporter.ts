import type { Like } from "#desktop/host/electron-like.ts"

/**
 * This layer doesn't write crash dumps. Crashes are only reported by "render-process-gone" and "child-process-gone".
 */
export const crashReporter = { start() {} } satisfies Like<Electron.CrashReporter>
