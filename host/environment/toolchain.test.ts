/*
 * Checks that the finder reports a compiler and the right folders when a developer's own packages
 * sit in a folder without tools. Each case supplies the link to the downloaded packages in one
 * way, either through the settings or through a JSON file under LOCALAPPDATA, and expects the same
 * result from both.
 */
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { afterEach, expect, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import { udeProfile } from '../testing/ude-profile'
import { resolveCurrentMetadataRoot } from './metadata-root'
import { createToolchainFinder } from './toolchain'

afterEach(() => vi.unstubAllEnvs())

test.each(['named configuration', 'configuration of the platform'])(
  'the tools for own packages are found through a %s',
  async (source) => {
    const custom = tempFolder()
    // Only this folder holds a compiler; `custom` stays empty, so a compiler path must come from
    // here.
    const version = tempFolder({
      'PackagesLocalDirectory/bin/xppc.exe': '',
      'PackagesLocalDirectory/ApplicationSuite/Descriptor/Foundation.xml': '',
    })
    const framework = join(version, 'PackagesLocalDirectory')
    const settings = {
      environmentProfiles: [{ ...udeProfile, metadataRoot: custom }],
      activeEnvironmentProfile: udeProfile.name,
    }
    // The finder reads the root from the open context, so the root has to be resolved and stored
    // there first.
    async function find(more: object) {
      const host = testHost({ ...settings, ...more })
      host.openContext.replace({ metadata: await resolveCurrentMetadataRoot(host.settings) })
      return createToolchainFinder(host.settings, host.openContext).findToolchain()
    }
    // An empty folder hides any configurations of the machine that runs the test.
    vi.stubEnv('LOCALAPPDATA', tempFolder())
    expect((await find({})).xppcPath).toBeNull()

    const named = { name: 'cloud', customMetadataFolder: custom, referenceMetadataFolders: [version] }
    const platform = { ModelStoreFolder: custom, FrameworkDirectory: framework, ReferencePackagesPaths: null }
    const isNamed = source === 'named configuration'
    if (!isNamed) {
      // The unparsable file must not keep its valid neighbour from being read.
      const files = { 'damaged.json': '{', 'cloud___10.0.2263.74.json': JSON.stringify(platform) }
      const entries = Object.entries(files).map(([name, text]) => [
        `Microsoft/Dynamics365/XPPConfig/${name}`,
        text,
      ])
      vi.stubEnv('LOCALAPPDATA', tempFolder(Object.fromEntries(entries)))
    }
    expect(
      await find(isNamed ? { metadataConfigs: [named], activeMetadataConfig: 'cloud' } : {}),
    ).toMatchObject({
      packagesPath: framework,
      folders: { sources: custom, compiled: custom, references: [custom, framework] },
    })
  },
)
