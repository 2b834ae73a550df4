// Builds the app once before all tests of the whole application.

import { buildChanged } from "#scripts/build/build.ts"

export const setup = async () => void (await buildChanged())
