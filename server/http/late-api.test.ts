import { assert, test } from "vitest"
import { FirstHttpApi } from "#server/http/api.ts"
import { LateHttpApi } from "#server/http/late-api.ts"

type Api = typeof FirstHttpApi | typeof LateHttpApi

const endpointsOf = ({ groups }: Api) =>
  Object.values(groups).flatMap(({ endpoints }) =>
    Object.values<{ readonly method: string; readonly path: string }>(endpoints)
  )

test("no route parameter of the early part matches the requests of a late route", () => {
  const first = endpointsOf(FirstHttpApi).map(({ method, path }) => ({
    route: `${method} ${path}`,
    pattern: new RegExp(`^${method} ${path.replace(/:\w+/g, "[^/]+")}$`)
  }))
  const taken = endpointsOf(LateHttpApi).flatMap(({ method, path }) =>
    first.filter(({ pattern }) => pattern.test(`${method} ${path}`)).map(({ route }) => `${route} takes ${path}`)
  )
  assert.deepStrictEqual(taken, [])
})
