// What the research browser's panel calls in the main process.

import type { QuorvelApi } from "#common/bridge.ts"

export type ResearchBridge = Omit<QuorvelApi["browser"], "claim" | "setDownloadPath" | "forget">
