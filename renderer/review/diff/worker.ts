import { serve } from "#renderer/review/artifact/worker/serve.ts"
import { type ChangeSource, parseChange } from "./patch.ts"

serve(async (source: ChangeSource) => parseChange(source))
