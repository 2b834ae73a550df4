import type { Like } from "#desktop/host/like.ts"

/** No dumps are written on this layer; a crash is told by "render-process-gone" and "child-process-gone" alone. */
export const crashReporter = { start() {} } satisfies Like<Electron.CrashReporter>
