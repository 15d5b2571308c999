import { recordOrEmpty } from '../../../base/common/is-record';
import { runCommand } from '../../../base/node/git';
import { readPackageManifest } from '../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../base/node/project/project-files';

/** As npm, pnpm and yarn say which Node.js a package is made for. */
const ASKED_FOR = [
  /EBADENGINE\s+required: \{[^}]*\bnode: '([^']+)'/g,
  /wanted: \{[^}]*"node":"([^"]+)"/g,
  /engine "node" is incompatible.*?Expected version "([^"]+)"/g,
];

/** As Node.js itself says that it lacks something, and the first one that has it. */
const LACKS: readonly (readonly [RegExp, string])[] = [
  [/No such built-in module: node:sqlite/, '>=22.13'],
  [/Unknown file extension "\.[cm]?ts"|^\/.*\.[cm]?ts:\d+\n.*\n.*\^\n\nSyntaxError: /m, '>=22.18'],
];

/** What a version that did not work asks for, where another Node.js is installed. */
export async function adviseOnNewerNode(folder: string, log: string): Promise<string | null> {
  const { default: semver } = await import('semver');
  const { stdout } = await runCommand('node', ['--version'], folder);
  const installed = semver.clean(stdout);
  if (!installed) return null;
  const { engines } = (await readPackageManifest(getProjectFiles(folder))) ?? {};
  const printed = ASKED_FOR.flatMap((form) => Array.from(log.matchAll(form), ([, one]) => one));
  const lacking = LACKS.flatMap(([form, range]) => (form.test(log) ? range : []));
  const wanted = [recordOrEmpty(engines).node, ...printed, ...lacking].flatMap((range) => {
    if (typeof range !== 'string' || !semver.validRange(range)) return [];
    if (semver.satisfies(installed, range)) return [];
    const least = range.split('||').flatMap((one) => semver.minVersion(one) ?? []);
    return semver.sort(least.filter((one) => semver.gt(one, installed)))[0] ?? [];
  });
  const newest = semver.rsort(wanted)[0]?.version.replace(/(?:\.0)+$/, '');
  return newest
    ? `The app is made for Node.js ${newest} or newer, and ${installed} is installed here. Install a newer one, start Vostrel again, and publish again.`
    : null;
}
