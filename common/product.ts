// The addresses of the web products, and the paths of their pages that may be opened. The addresses are settings.

import { isUUID } from "#common/json.ts"
import { isSecure } from "#common/network/loopback.ts"

export type Environment = "test" | "production"
export type ProductID = (typeof PRODUCT_IDS)[number]
/** The origin of each product with the path "/". The pages get this table from the main process. */
export type ProductURLs = Readonly<Record<ProductID, string>>

export interface ProductLocation {
  id: ProductID
  /** An absolute path with its query. */
  path?: string | undefined
}

export interface ProductSettings {
  urls: ProductURLs
  /** The origin of the hosted sign-in pages. Without it, signing in to a cloud is impossible. */
  authOrigin: string | undefined
  /** The address for which the sign-in cookies are read, written and deleted. */
  cookieURL: string
  /** The parent domain of all products. Without it, the cookies belong only to the host of `cookieURL`. */
  cookieDomain: string | undefined
}

type Variables = Readonly<Record<string, string | undefined>>

export const PRODUCT_IDS = ["chat", "lambrek", "orrinford"] as const
export const WORKSPACE_DOWNLOAD_FOLDER = "下载"
/** For downloads that belong to no project. Inside the system's download folder. */
export const HOME_DOWNLOAD_FOLDER = "Quorvel文献"

/** The research browser's start page: a search engine in the language of the app. */
export const researchStartURL = (locale: string) =>
  locale === "zh" ? "https://cn.bing.com/" : `https://www.bing.com/?setlang=${locale === "zht" ? "zh-hant" : locale}`

/** The top-level domain "invalid" never resolves. */
const LOCAL_DOMAIN = ".quorvel.invalid"
/**
 * The folder of an account is derived from the backend's address. For the local services this is a fixed name, because
 * their port can change.
 */
export const LOCAL_BACKEND = `https://local${LOCAL_DOMAIN}`

export const PRODUCT_VARIABLES = {
  chat: "QUORVEL_CHAT_ORIGIN",
  lambrek: "QUORVEL_LAMBREK_ORIGIN",
  orrinford: "QUORVEL_ORRINFORD_ORIGIN",
  signIn: "QUORVEL_AUTH_ORIGIN",
  cookieDomain: "QUORVEL_COOKIE_DOMAIN"
} as const

/** A relaunched app inherits LOCAL_BACKEND from its earlier run, so this value counts as local too. */
export const usesLocalServices = (variables: Variables) =>
  (variables["RZ_BACKEND_URL"] || LOCAL_BACKEND) === LOCAL_BACKEND

/** A product without a configured address gets one that never resolves, so that its view shows an error. */
export function productSettings(variables: Variables): ProductSettings {
  const address = (id: ProductID) => `${originOf(variables, PRODUCT_VARIABLES[id]) ?? `https://${id}${LOCAL_DOMAIN}`}/`
  const urls = { chat: address("chat"), lambrek: address("lambrek"), orrinford: address("orrinford") }
  return {
    urls,
    authOrigin: originOf(variables, PRODUCT_VARIABLES.signIn),
    cookieURL: urls.chat,
    cookieDomain: variables[PRODUCT_VARIABLES.chat]
      ? variables[PRODUCT_VARIABLES.cookieDomain] || undefined
      : LOCAL_DOMAIN
  }
}

export const isProductID = (value: unknown): value is ProductID => PRODUCT_IDS.some((id) => id === value)

export function productURL(urls: ProductURLs, { id, path = "/" }: ProductLocation) {
  if (!validProductPath(id, path)) throw new Error("Invalid product path")
  return new URL(path, urls[id]).href
}

export function validProductPath(id: ProductID, path: string) {
  if (path === "/" || (id === "chat" && validScholarPath(path))) return true
  return PATHS[id].some((allowed) => (typeof allowed === "string" ? allowed === path : allowed.test(path)))
}

function validScholarPath(path: string) {
  if (["/scholar", "/scholar/list", ROUNDTABLE].includes(path)) return true
  if (!path.startsWith("/scholar/")) return false
  if (isUUID(path.slice("/scholar/".length))) return true
  const { pathname, hash, searchParams: query } = new URL(path, LOCAL_BACKEND)
  if (hash || pathname !== ROUNDTABLE) return false
  const keys = [...query.keys()]
  if (new Set(keys).size < keys.length || !keys.every((key) => ROUNDTABLE_KEYS.includes(key))) return false
  const conversation = query.get("c")
  return conversation ? isUUID(conversation) && keys.length === 1 : isRunningRoundtable(query)
}

const PATHS: Record<ProductID, readonly (string | RegExp)[]> = {
  chat: ["/subscription/requests", /^\/(journal|chat)(\/[\w-]+)?\/?$/],
  lambrek: [
    "/latex",
    "/?embed=1",
    "/?desktop_manager=writing",
    "/latex?desktop_manager=latex",
    /^\/\?doc=[\da-fA-F-]{36}&embed=1$/
  ],
  orrinford: [/^\/project\/[\w-]+\/?$/]
}
const ROUNDTABLE = "/scholar/roundtable"
const ROUNDTABLE_KEYS = ["c", "ids", "topic", "rounds", "agent_running"]

function isRunningRoundtable(query: URLSearchParams) {
  const scholars = (query.get("ids") ?? "").split(",")
  const rounds = Number(query.get("rounds"))
  return (
    scholars.length <= 8 &&
    scholars.every(isUUID) &&
    (query.get("topic") ?? "").length <= 4000 &&
    Number.isInteger(rounds) &&
    rounds >= 1 &&
    rounds <= 100 &&
    query.get("agent_running") === "1"
  )
}

/** These origins receive the sign-in cookies, so they must be secure. */
function originOf(variables: Variables, name: string) {
  const value = variables[name]
  if (!value) return undefined
  const url = URL.parse(value)
  if (url && isSecure(url)) return url.origin
  throw new Error(`${name} must be an https address`)
}
