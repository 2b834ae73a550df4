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
    "the user types after the text was stored",
    [
      ["edited", "a"],
      ["stored", "a"],
      ["edited", "ab"]
    ],
    false
  ],
  [
    "only an earlier text of the user is stored",
    [
      ["edited", "a"],
      ["edited", "ab"],
      ["stored", "a"]
    ],
    false
  ],
  [
    "a colleague has continued typing",
    [
      ["edited", "a"],
      ["received", "aX"],
      ["received", "aXY"],
      ["stored", "aX"]
    ],
    true
  ],
  [
    "only the colleague's change is stored",
    [
      ["edited", "a"],
      ["received", "aX"],
      ["stored", "X"]
    ],
    false
  ],
  [
    "the acknowledgement arrives before its change",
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
])("whether the text is saved if %s", async ([, steps, isSaved]) => {
  const receipts = createReceipts()
  const hashes = await Promise.all(steps.map(([, text]) => contentHash(text)))
  // Runs all steps synchronously, so that each one happens while hashes for the previous one are being computed.
  steps.forEach(([event, text], index) => receipts[event](event === "stored" ? hashes[index]! : text))
  await receipts.checkHash()
  expect(receipts.isSaved()).toBe(isSaved)
})

test.for([
  ['{"type":"lambrek:persistence","ok":"true","content_hash":"0"}', { ok: false, error: "" }],
  ['{"type":"other","ok":true}', undefined],
  ["{", undefined]
] as const)("the message %s is no acknowledgement of a stored text", ([payload, read]) => {
  expect(readAcknowledgement(payload)).toEqual(read)
})
