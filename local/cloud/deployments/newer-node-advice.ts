import { recordOrEmpty } from '../../../base/common/is-record';
import { runCommand } from '../../../base/node/git';
import { readPackageManifest } from '../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../base/node/project/project-files';

/** Messages of npm, pnpm and yarn that name the version of Node.js that a package requires. */
const REQUIRED_VERSION = [
  /EBADENGINE\s+required: \{[^}]*\bnode: '([^']+)'/g,
  /wanted: \{[^}]*"node":"([^"]+)"/g,
  /engine "node" is incompatible.*?Expected version "([^"]+)"/g,
];

/** Errors that occur if Node.js lacks a feature, and the first version that has it. */
const MISSING_FEATURES: readonly (readonly [RegExp, string])[] = [
  [/No such built-in module: node:sqlite/, '>=22.13'],
  [/Unknown file extension "\.[cm]?ts"|^\/.*\.[cm]?ts:\d+\n.*\n.*\^\n\nSyntaxError: /m, '>=22.18'],
];

/** Advises the user to install a newer Node.js if a version that failed requires it. */
export async function adviseOnNewerNode(folder: string, log: string): Promise<string | null> {
  const { default: semver } = await import('semver');
  const { stdout } = await runCommand('node', ['--version'], folder);
  const installed = semver.clean(stdout);
  if (!installed) return null;
  const { engines } = (await readPackageManifest(getProjectFiles(folder))) ?? {};
  const printed = REQUIRED_VERSION.flatMap((form) =>
    Array.from(log.matchAll(form), ([, one]) => one),
  );
  const lacking = MISSING_FEATURES.flatMap(([form, range]) => (form.test(log) ? range : []));
  const requiredVersions = [recordOrEmpty(engines).node, ...printed, ...lacking].flatMap(
    (range) => {
      if (typeof range !== 'string' || !semver.validRange(range)) return [];
      if (semver.satisfies(installed, range)) return [];
      const least = range.split('||').flatMap((one) => semver.minVersion(one) ?? []);
      return semver.sort(least.filter((one) => semver.gt(one, installed)))[0] ?? [];
    },
  );
  const newest = semver.rsort(requiredVersions)[0]?.version.replace(/(?:\.0)+$/, '');
  return newest
    ? `The app requires Node.js ${newest} or newer, but version ${installed} is installed. Install a newer version, restart Vostrel, then publish again.`
    : null;
}
