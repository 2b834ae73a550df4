import { Laptop, Route } from "lucide-static"
import { splitProps } from "solid-js"
import { Glyph, type GlyphProps } from "#renderer/kit/icon/icon.tsx"
import { icons } from "#renderer/kit/icon/icons.ts"

/**
 * The icons by provider id: a laptop for services on this computer, a route for services with models of many providers.
 */
const drawings = new Map([
  ["ollama", Laptop],
  ["lmstudio", Laptop],
  ["openrouter", Route],
  ["siliconflow", Route],
  ["siliconflow-cn", Route]
])

export function ProviderIcon(props: GlyphProps & { id: string }) {
  const [own, rest] = splitProps(props, ["id"])
  return <Glyph drawing={drawings.get(own.id) ?? icons.synthetic} data-provider={own.id} {...rest} />
}
