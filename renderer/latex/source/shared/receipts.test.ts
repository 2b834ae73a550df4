import { expect, test } from "vitest"
import { contentHash, createReceipts, readAcknowledgement } from "#renderer/latex/source/shared/receipts.ts"

type Step = [event: "edited" | "received" | "stored" | "notStored", text: string]

test.for<[string, Step[], boolean]>([
  [
    "the typed text is stored",
    [
      ["edited", "a"],
      ["stored", "a"]
    ],
    true
  ],
  [
    "a key follows the stored text",
    [
      ["edited", "a"],
      ["stored", "a"],
      ["edited", "ab"]
    ],
    false
  ],
  [
    "only an earlier own text is stored",
    [
      ["edited", "a"],
      ["edited", "ab"],
      ["stored", "a"]
    ],
    false
  ],
  [
    "a colleague has typed on",
    [
      ["edited", "a"],
      ["received", "aX"],
      ["received", "aXY"],
      ["stored", "aX"]
    ],
    true
  ],
  [
    "only the colleague's letter is stored",
    [
      ["edited", "a"],
      ["received", "aX"],
      ["stored", "X"]
    ],
    false
  ],
  [
    "the acknowledgement overtakes its change",
    [
      ["edited", "a"],
      ["stored", "aX"],
      ["received", "aX"]
    ],
    true
  ],
  [
    "a failure follows the acknowledgement",
    [
      ["edited", "a"],
      ["stored", "a"],
      ["notStored", "a"]
    ],
    false
  ]
])("saved or not when %s", async ([, steps, isSaved]) => {
  const receipts = createReceipts()
  const hashes = await Promise.all(steps.map(([, text]) => contentHash(text)))
  // All in one turn, so that each step comes while the hashes of the one before are still being computed.
  steps.forEach(([event, text], index) => receipts[event](event === "stored" ? hashes[index]! : text))
  await receipts.compare()
  expect(receipts.isSaved()).toBe(isSaved)
})

test.for([
  ['{"type":"lambrek:persistence","ok":"true","content_hash":"0"}', { ok: false, error: "" }],
  ['{"type":"other","ok":true}', undefined],
  ["{", undefined]
] as const)("the message %s is no proof", ([payload, read]) => {
  expect(readAcknowledgement(payload)).toEqual(read)
})
