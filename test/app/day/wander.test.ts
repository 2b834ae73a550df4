// For a long run with another seed: WANDER_STEPS=10000 WANDER_SEED=7 npm test -- --project app
// test/app/day/wander.test.ts

import { test } from "vitest"
import { openBusyDesk, wander } from "#test/app/day/wander.ts"
import { openResearchSite } from "#test/cloud/research-site.ts"

const steps = Number(process.env["WANDER_STEPS"] ?? 0)
const seed = Number(process.env["WANDER_SEED"] ?? 1)

test(
  "random clicks and keys cause no error and no warning, and never leave the window stuck",
  async () => {
    await using site = await openResearchSite()
    await using desk = await openBusyDesk(site)
    await wander(desk, { seed, ...(steps ? { steps } : { durationMs: 15_000 }) })
  },
  300_000 + steps * 1000
)
