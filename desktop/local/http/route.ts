// Defines a route, and finds the route of a request.

import type { Body } from "#desktop/local/http/body.ts"
import { HttpError } from "#desktop/local/http/error.ts"

export type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE" | "ANY"

/** `{id}` matches one segment of the path, and `{*rest}` all remaining ones. The values are decoded. */
type Params<Path extends string> = Record<ParamName<Path>, string>
type ParamName<Path> = Path extends `${string}{${infer Name}}${infer After}`
  ? (Name extends `*${infer Rest}` ? Rest : Name) | ParamName<After>
  : never

interface Call<Values = Record<string, string>> extends Body {
  params: Values
  query: URLSearchParams
  /** The user whose bearer token the request has. Undefined only on public routes. */
  userID: string | undefined
  /** Aborts when the client closes the connection. */
  signal: AbortSignal
}

/** Returns a `Response`, undefined for status 204, or any other value for JSON. */
export type Handler<Path extends string> = (call: Call<Params<Path>>) => unknown

export interface Route {
  method: Method
  path: string
  pattern: RegExp
  isPublic: boolean
  answer(call: Call): unknown
}

export function route<const Path extends string>(method: Method, path: Path, answer: Handler<Path>): Route {
  const source = path
    .replace(/[.+?^$()|[\]\\]/g, "\\$&")
    .replace(/\{(\*?)(\w+)\}/g, (_, rest: string, name: string) => `(?<${name}>${rest ? ".+" : "[^/]+"})`)
  return { method, path, pattern: new RegExp(`^${source}$`), isPublic: false, answer }
}

/** A route without a bearer token. It must check access itself. */
export const publicRoute = <const Path extends string>(method: Method, path: Path, answer: Handler<Path>): Route => ({
  ...route(method, path, answer),
  isPublic: true
})

export const findRoute = (routes: readonly Route[], method: string, pathname: string) =>
  routes.find((row) => (row.method === method || row.method === "ANY") && row.pattern.test(pathname))

export function paramsOf({ pattern }: Route, pathname: string) {
  const encoded = Object.entries(pattern.exec(pathname)?.groups ?? {})
  try {
    return Object.fromEntries(encoded.map(([name, value]) => [name, decodeURIComponent(value)]))
  } catch {
    throw new HttpError("invalid", "The path is not properly encoded")
  }
}
