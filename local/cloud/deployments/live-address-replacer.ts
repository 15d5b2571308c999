import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { recordOrEmpty } from '../../../base/common/is-record';
import { hasText } from '../../../base/common/non-empty-text';
import { readMonorepoPackages } from '../../../base/node/project/monorepo-packages';
import { readPackageManifest } from '../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../base/node/project/project-files';

/** At which frameworks show a project while it is developed. */
const USUAL_PORTS = ['3000', '5173', '4321'];
const IN_SCRIPT = /(?:\bPORT=|--port[ =]|\s-p[ =]?)(\d+)/g;
const IN_EXAMPLE = /^(?:# *)?PORT=["']?(\d+)/gm;
const HERE = /\b(http|ws)s?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1\]):(\d+)(?!\d)/gi;

/** Tells addresses at which a project is developed from those of other programs on this computer. */
export async function createLiveAddressReplacer(folder: string, liveAddress: string) {
  const files = getProjectFiles(folder);
  const parts = (await readMonorepoPackages(files)).map(({ manifest }) => manifest);
  const manifests = [await readPackageManifest(files), ...parts];
  const scripts = manifests.flatMap((manifest) => Object.values(recordOrEmpty(manifest?.scripts)));
  const example = await readFile(join(folder, '.env.example'), 'utf8').catch(() => '');
  const named = [
    ...scripts.filter(hasText).flatMap((script) => [...script.matchAll(IN_SCRIPT)]),
    ...example.matchAll(IN_EXAMPLE),
  ].map(([, port]) => port);
  const ports = new Set([...USUAL_PORTS, ...named]);
  const { host } = new URL(liveAddress);

  /** The same value, with the live address in place of the project's own. */
  return (value: string): string =>
    value.replace(HERE, (address, scheme: string, port: string) =>
      ports.has(port) ? `${scheme}://${host}` : address,
    );
}
