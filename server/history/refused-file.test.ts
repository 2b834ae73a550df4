import { assert, it } from "vitest"
import type { ProviderModel } from "#common/records/provider.ts"
import { repeatedRefusal } from "#server/history/refused-file.ts"
import { answer, question, stored } from "#test/sample.ts"

/** Returns a picture with the model's answer. `reason` is why its service has refused the picture. */
const turn = (reason?: string) => [
  stored(question("q"), { type: "file", mime: "image/png", url: "", ...(reason && { refused: { "p/m": reason } }) }),
  stored(answer("a", "q", { finish: "stop" }))
]

it.each([
  ["has refused two pictures", ["no images", "no images"], "no images"],
  ["has refused one", ["no images"], undefined],
  ["has seen one before", [undefined, "image too small", "image too small"], undefined],
  ["has refused large ones", ["Request entity too large", "Request entity too large"], undefined]
])("after a model %s (%j), it counts as blind because of: %s", (_, reasons, words) => {
  assert.strictEqual(repeatedRefusal(reasons.flatMap(turn), { providerID: "p", id: "m" } as ProviderModel), words)
})
