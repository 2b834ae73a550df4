import type { DesktopServices } from "#common/bridge/account.ts"
import type { QuorvelApi } from "#common/bridge/bridge.ts"
import type { DesktopAbilities } from "#renderer/platform/platform.ts"

/** Omits abilities that the services lack, so that pages neither show nor request them. */
export const cloudAbilities = (quorvel: QuorvelApi, services: DesktopServices): Partial<DesktopAbilities> => ({
  ...(!services.local && { coins: quorvel, webProducts: true as const }),
  ...(services.gateway && {
    billing: quorvel,
    modelPrices: quorvel.connection.modelPrices,
    modelPickerProvider: "quorvel"
  })
})
