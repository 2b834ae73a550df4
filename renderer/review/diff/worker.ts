import { serve } from "#renderer/review/artifact/worker/serve.ts"
import { type ChangeSource, parseChange } from "#renderer/review/diff/patch.ts"

serve(async (source: ChangeSource) => parseChange(source))
