import type { QuorvelApi } from "#common/bridge.ts"
import type { DesktopServices } from "#common/bridge/account.ts"
import type { DesktopAbilities } from "#renderer/platform/platform.ts"

/** What the services don't have is left out, so that no page shows it, or keeps asking for it. */
export const cloudAbilities = (quorvel: QuorvelApi, services: DesktopServices): Partial<DesktopAbilities> => ({
  ...(!services.local && { coins: quorvel, webProducts: true as const }),
  ...(services.gateway && {
    billing: quorvel,
    modelPrices: quorvel.connection.modelPrices,
    modelPickerProvider: "quorvel"
  })
})
