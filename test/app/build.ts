// Runs once before the tests of the whole application, so that none of them spends its time on the build.

import { buildChanged } from "#scripts/build/build.ts"

export const setup = async () => void (await buildChanged())
