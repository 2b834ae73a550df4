import { defineConfig } from "vitest/config"

export default defineConfig({
  test: {
    include: ["{common,server,test}/**/*.test.ts"],
    setupFiles: ["test/home.ts"],
    isolate: false,
    silent: "passed-only",
    testTimeout: 30_000,
    hookTimeout: 30_000
  }
})
