import { assert, it } from "@effect/vitest"
import { normalizeRemote } from "#server/project/identity/remote-address.ts"

it.each([
  ["https://Example.org/Ann/paper.git", "example.org/Ann/paper"],
  ["https://ann:token@example.org:8443/Ann/paper/", "example.org/Ann/paper"],
  ["ssh://git@example.org:22/Ann/paper.git/", "example.org/Ann/paper"],
  ["git@example.org:Ann/paper.git\n", "example.org/Ann/paper"],
  ["git@example.org:/Ann/论文", "example.org/Ann/论文"],
  ["file:///srv/git/paper.git", undefined],
  ["/srv/git/paper.git", undefined],
  ["../paper", undefined],
  ["https://example.org/", undefined],
  ["example.org:Ann/paper", undefined],
  ["", undefined]
])("normalizes %j to %j", (address, expected) => assert.strictEqual(normalizeRemote(address), expected))
