// Adds variants to models for which the catalogue has none.

import type { ModelV2 } from "#common/records/v2/provider.ts"
import type { ProviderPlugin } from "#server/config/v2/plugin/provider-host.ts"
import { Package } from "#server/provider/package.ts"
import { withApiDefaults } from "#server/provider/v2/catalog.ts"

/** Runs last, and doesn't change variants from the configuration. */
export const variantPlugin: ProviderPlugin = {
  id: "model-variants",
  // Looks at the variants that are present when it runs, so variants added by a later transform
  // wouldn't be taken into account.
  effect: ({ catalog }) =>
    catalog.transform((draft) => {
      for (const { provider, models } of draft.provider.list()) {
        for (const model of models.values()) {
          const existingIDs = new Set(model.variants.map(({ id }) => id))
          // The defaults matter because a model may have no package of its own, and generate
          // checks the package. With max already configured, only high is added.
          const newVariants = generate({ id: model.id, api: withApiDefaults(provider, model) }).filter(
            ({ id }) => !existingIDs.has(id)
          )
          if (newVariants.length > 0)
            draft.model.update(provider.id, model.id, ({ variants }) => void variants.push(...newVariants))
        }
      }
    })
}

/** Servers of GLM 5.2 support two reasoning efforts. */
function generate({ id, api }: Pick<ModelV2, "id" | "api">) {
  const isCompatible = api.type === "aisdk" && api.package === Package.compatible.npm
  // Finds glm-5.2, glm-5-2 and glm-5p2 in either id, whatever the case. The space keeps a match
  // from spanning the end of one id and the start of the other.
  const isKnown = isCompatible && /glm-5[.-]2|glm-5p2/.test(`${id} ${api.id}`.toLowerCase())
  return isKnown ? ["high", "max"].map((id) => ({ id, headers: {}, body: { reasoning_effort: id } })) : []
}
