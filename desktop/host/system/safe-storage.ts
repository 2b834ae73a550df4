import type { Like } from "#desktop/host/like.ts"

/** Node reaches no key store. This is how Electron behaves on a desktop that has none. */
export const safeStorage = {
  isEncryptionAvailable: () => false,
  isAsyncEncryptionAvailable: async () => false,
  getSelectedStorageBackend: () => "basic_text",
  encryptString: unavailable,
  decryptString: unavailable,
  encryptStringAsync: async () => unavailable(),
  decryptStringAsync: async () => unavailable()
} satisfies Like<Electron.SafeStorage>

function unavailable(): never {
  throw new Error("Encryption is not available.")
}
