import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { getRecordOrEmptyObject } from '../../../base/common/is-record';
import { hasText } from '../../../base/common/non-empty-text';
import { readMonorepoPackages } from '../../../base/node/project/monorepo-packages';
import { readPackageManifest } from '../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../base/node/project/project-files';

/** The ports that the development servers of common frameworks use by default. */
const DEFAULT_PORTS = ['3000', '5173', '4321'];
const IN_SCRIPT = /(?:\bPORT=|--port[ =]|\s-p[ =]?)(\d+)/g;
const IN_EXAMPLE = /^(?:# *)?PORT=["']?(\d+)/gm;
const LOCAL_ADDRESS =
  /\b(http|ws)s?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1\]):(\d+)(?!\d)/gi;

/** Returns the ports in a text. The first group of the pattern must match the port. */
const findPorts = (text: string, pattern: RegExp) =>
  Array.from(text.matchAll(pattern), (match) => match[1]);

/**
 * Returns a function that replaces addresses of the app's development server with its live address. Addresses of other
 * programs on this computer stay unchanged.
 */
export async function createLocalhostUrlReplacer(
  projectFolder: string,
  publishedUrl: string,
): Promise<(text: string) => string> {
  const files = getProjectFiles(projectFolder);
  const packages = await readMonorepoPackages(files);
  const manifests = [await readPackageManifest(files), ...packages.map((part) => part.manifest)];
  const scripts = manifests
    .flatMap((manifest) => Object.values(getRecordOrEmptyObject(manifest?.scripts)))
    .filter(hasText);
  const envExample = await readFile(join(projectFolder, '.env.example'), 'utf8').catch(() => '');
  const developmentPorts = new Set([
    ...DEFAULT_PORTS,
    ...scripts.flatMap((script) => findPorts(script, IN_SCRIPT)),
    ...findPorts(envExample, IN_EXAMPLE),
  ]);

  const { host } = new URL(publishedUrl);
  return (text) =>
    text.replace(LOCAL_ADDRESS, (address, scheme: string, port: string) =>
      developmentPorts.has(port) ? `${scheme}://${host}` : address,
    );
}
