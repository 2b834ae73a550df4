// Azure: the URL contains the customer's resource, and older deployments support only Chat Completions.

import { credentialByType, firstText, type Loader } from "#server/provider/loader/loader.ts"
import type { ModelLoader } from "#server/provider/sdk/sdk.ts"

export const azure: Loader = ({ options, credential, environment }) => {
  const { api, oauth } = credentialByType(credential)
  const resourceName = firstText(
    options["resourceName"],
    api?.metadata?.["resourceName"],
    oauth?.accountId,
    environment["AZURE_RESOURCE_NAME"]
  )
  if (resourceName === undefined && !options["baseURL"]) return { autoload: false, missing }
  return {
    autoload: false,
    options: { resourceName },
    vars: { AZURE_RESOURCE_NAME: resourceName },
    getModel: selectAzureLanguageModel
  }
}

const missing =
  'AZURE_RESOURCE_NAME is missing. Set "options.resourceName" of the provider, or this environment variable, then restart the app.'

const selectAzureLanguageModel: ModelLoader = (sdk, id, { useCompletionUrls }, { api }) =>
  (useCompletionUrls || api.endpoint === "chat" ? sdk.chat?.(id) : undefined) ??
  sdk.responses?.(id) ??
  sdk.messages?.(id) ??
  sdk.chat?.(id) ??
  sdk.languageModel(id)
