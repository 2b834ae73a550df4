// Converts permission rules between the formats of the two runtimes.

import type { PermissionRuleset } from "#common/records/permission.ts"
import type { PermissionRulesetV2 } from "#common/records/v2/permission.ts"

export const toRuleset = (rules: PermissionRulesetV2): PermissionRuleset =>
  rules.map(({ action, resource, effect }) => ({ permission: action, pattern: resource, action: effect }))

export const toRulesetV2 = (rules: PermissionRuleset): PermissionRulesetV2 =>
  rules.map(({ permission, pattern, action }) => ({ action: permission, resource: pattern, effect: action }))
