// One row of the table of routes, and how a request finds its row.

import type { Body } from "#desktop/local/http/body.ts"
import { HttpError } from "#desktop/local/http/error.ts"

export type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE" | "ANY"

/** `{id}` takes one segment of the path and `{*rest}` all that are left. Both arrive decoded. */
type Params<Path extends string> = Record<ParamName<Path>, string>
type ParamName<Path> = Path extends `${string}{${infer Name}}${infer After}`
  ? (Name extends `*${infer Rest}` ? Rest : Name) | ParamName<After>
  : never

interface Call<Values = Record<string, string>> extends Body {
  params: Values
  query: URLSearchParams
  /** Whose bearer token came with the request. A public route may get none. */
  userID: string | undefined
  /** Aborts when the caller has gone. */
  signal: AbortSignal
}

/** A `Response` is sent as it is, nothing as 204, and any other value as JSON. */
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

/** Needs no bearer token, so it must check what it is given by itself. */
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
