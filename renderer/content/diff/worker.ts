/*
 * Runs parseChange on each received change source, as a worker job.
 */
import { serveWorkerJob } from "#renderer/content/artifact/worker/serve.ts"
import { type ChangeSource, parseChange } from "#renderer/content/diff/patch.ts"

serveWorkerJob(async (source: ChangeSource) => parseChange(source))
