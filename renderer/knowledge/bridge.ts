// The parts of the desktop bridge that the knowledge base's views use.

import type { QuorvelApi } from "#common/bridge/bridge.ts"

export type KnowledgeBridge = QuorvelApi["resources"]
/** Available only with a cloud. */
export type MarketBridge = QuorvelApi["market"]
