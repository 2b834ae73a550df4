/*
 * Parses a change in a worker, away from the page's thread.
 */
import { serveWorkerJob } from "#renderer/review/artifact/worker/serve.ts"
import { type ChangeSource, parseChange } from "#renderer/review/diff/patch.ts"

serveWorkerJob(async (source: ChangeSource) => parseChange(source))
