import { expect, test } from "vitest"
import { type ProductID, productSettings, productURL, validProductPath } from "#common/product.ts"

const id = "661ee634-4df9-573e-ad28-ce4d24f5a6dA"
const running = (change: Record<string, string>) =>
  `/scholar/roundtable?${new URLSearchParams({ ids: id, rounds: "100", agent_running: "1", ...change })}`
const scholars = (count: number) => Array(count).fill(id).join()

const paths: Record<ProductID, { allowed: string[]; refused: string[] }> = {
  chat: {
    allowed: [
      "/",
      "/journal",
      "/journal/",
      "/journal/a_1/",
      "/chat/x-1",
      "/subscription/requests",
      "/scholar",
      `/scholar/${id}`,
      `/scholar/roundtable?c=${id}`,
      running({ ids: scholars(8), topic: "熵".repeat(4000) })
    ],
    refused: [
      "",
      "//evil.test/",
      "/journal/a/b",
      "/chat/x\n",
      "/latex",
      "/scholar/",
      "/scholar/../admin",
      ...["&topic=x", `&c=${id}`, "#top"].map((rest) => `/scholar/roundtable?c=${id}${rest}`),
      ...["0", "2.5", "101", ""].map((rounds) => running({ rounds })),
      running({ ids: scholars(9) }),
      running({ agent_running: "true" }),
      running({ topic: "熵".repeat(4001) }),
      running({ next: "/" })
    ]
  },
  lambrek: {
    allowed: [`/?doc=${id}&embed=1`, "/latex?desktop_manager=latex"],
    refused: [`/?embed=1&doc=${id}`, `/?doc=${id}&embed=1&x=1`, `/?doc=${id.slice(1)}&embed=1`, "/scholar"]
  },
  orrinford: { allowed: ["/project/a/"], refused: ["/project/", "/project/a/b"] }
}

test.each(["chat", "lambrek", "orrinford"] as const)("%s opens only at its own paths", (product) => {
  const { allowed, refused } = paths[product]
  expect([...allowed, ...refused].filter((path) => validProductPath(product, path))).toEqual(allowed)
})

test("a location is resolved against the configured origin, and a refused path has no address", () => {
  const { urls } = productSettings({ QUORVEL_CHAT_ORIGIN: "https://chat.example.test/start" })
  expect(productURL(urls, { id: "chat" })).toBe("https://chat.example.test/")
  expect(productURL(urls, { id: "lambrek", path: "/?embed=1" })).toBe("https://lambrek.quorvel.invalid/?embed=1")
  expect(() => productURL(urls, { id: "chat", path: "//evil.test/" })).toThrow("Invalid product path")
})

test("a product address without encryption is refused, because it would receive the sign-in cookies", () => {
  expect(() => productSettings({ QUORVEL_CHAT_ORIGIN: "http://chat.example.test" })).toThrow("QUORVEL_CHAT_ORIGIN")
})
