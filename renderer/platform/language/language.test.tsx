import { expect, onTestFinished, test, vi } from "vitest"
import { DESKTOP_NATIVE_BUNDLE_KEYS, type DesktopNativeBundle } from "#common/native/bundle.ts"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { LanguageProvider, useLanguage } from "#renderer/platform/language/language.tsx"
import { detectDesktopNativeLocale, loadInitialLocale } from "#renderer/platform/language/locale.ts"
import { PlatformProvider } from "#renderer/platform/platform.ts"
import { createDisk, createTestPlatform, mount, mountValue } from "#renderer/test/platform.tsx"

test.each([
  [["zh-TW"], "zht"],
  [["zh-HK"], "zht"],
  [["zh-SG"], "zh"],
  [["ko-KR", "zh-CN"], "ko"],
  [["nn-NO"], "no"],
  [["pt-PT"], "br"],
  [["sw", "not a tag", "br", "pa-IN", "zh-CN"], "zh"],
  [[], "en"]
])("the system languages %j select the native locale %s", (tags, code) =>
  expect(detectDesktopNativeLocale(tags)).toBe(code)
)

test.each([
  ["desktop", {}, "zh"],
  ["web", {}, "en"],
  ["desktop", { "default.dat:language.v1": '{"locale":"zht"}' }, "zht"],
  ["web", { "kestrune.global.dat:language": '{"locale":"zh-TW"}' }, "zh"]
] as const)("with an English system, a %s page with %j stored starts in %s", async (platform, items, locale) => {
  const languages = vi.spyOn(navigator, "languages", "get").mockReturnValue(["en-US"])
  onTestFinished(() => languages.mockRestore())
  localStorage.clear()
  const disk = { ...createDisk(), items: new Map<string, string>(Object.entries(items)) }
  expect(await loadInitialLocale(createTestPlatform({ platform }, disk))).toBe(locale)
})

test("after signing out, the welcome keeps the language of the account", async () => {
  await mountValue(useLanguage, { locale: "en" })
  expect(await loadInitialLocale(createTestPlatform({ platform: "desktop" }, createDisk()))).toBe("en")
})

test("a chosen language is stored, and reaches the other window, its controls and the native menus", async () => {
  const disk = createDisk()
  const bundles: DesktopNativeBundle[] = []
  const Label = () => <>{useI18n().t("common.cancel")}</>
  const other = await mount(() => (
    <PlatformProvider value={createTestPlatform({}, disk)}>
      <LanguageProvider locale="zh" onNativeTranslations={(bundle) => bundles.push(bundle)}>
        <Label />
      </LanguageProvider>
    </PlatformProvider>
  ))
  expect([other.container.textContent, document.documentElement.lang]).toEqual(["取消", "zh-Hans"])

  const { value: language } = await mountValue(useLanguage, { platform: createTestPlatform({}, disk) })
  language.setLocale("en")
  await expect.poll(() => other.container.textContent).toBe("Cancel")
  expect([disk.items.get("kestrune.global.dat:language"), document.documentElement.lang]).toEqual([
    '{"locale":"en"}',
    "en"
  ])
  expect(bundles.map(({ locale, messages }) => [locale, messages["desktop.menu.file"], Object.keys(messages)])).toEqual(
    [
      ["zh", "文件", DESKTOP_NATIVE_BUNDLE_KEYS],
      ["en", "File", DESKTOP_NATIVE_BUNDLE_KEYS]
    ]
  )
})
