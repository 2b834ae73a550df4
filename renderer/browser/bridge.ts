// The part of the desktop bridge that the research browser's panel uses.

import type { QuorvelApi } from "#common/bridge/bridge.ts"

export type ResearchBridge = Omit<QuorvelApi["browser"], "claim" | "setDownloadPath" | "forget"> &
  Pick<QuorvelApi, "focusView">
