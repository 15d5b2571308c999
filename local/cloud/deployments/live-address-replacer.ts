import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { recordOrEmpty } from '../../../base/common/is-record';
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

/**
 * Returns a function that replaces the address of the app's development server by its live address. It keeps the
 * addresses of other programs on this computer.
 */
export async function createLiveAddressReplacer(folder: string, liveAddress: string) {
  const files = getProjectFiles(folder);
  const parts = (await readMonorepoPackages(files)).map(({ manifest }) => manifest);
  const manifests = [await readPackageManifest(files), ...parts];
  const scripts = manifests.flatMap((manifest) => Object.values(recordOrEmpty(manifest?.scripts)));
  const example = await readFile(join(folder, '.env.example'), 'utf8').catch(() => '');
  const declaredPorts = [
    ...scripts.filter(hasText).flatMap((script) => [...script.matchAll(IN_SCRIPT)]),
    ...example.matchAll(IN_EXAMPLE),
  ].map(([, port]) => port);
  const ports = new Set([...DEFAULT_PORTS, ...declaredPorts]);
  const { host } = new URL(liveAddress);

  return (value: string): string =>
    value.replace(LOCAL_ADDRESS, (address, scheme: string, port: string) =>
      ports.has(port) ? `${scheme}://${host}` : address,
    );
}
