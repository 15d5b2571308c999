import { getRecordOrEmptyObject } from '../../../base/common/is-record';
import { runCommand } from '../../../base/node/git';
import { readPackageManifest } from '../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../base/node/project/project-files';

/** Messages of npm, pnpm and yarn that name the version of Node.js that a package requires. */
const REQUIRED_VERSION = [
  /EBADENGINE\s+required: \{[^}]*\bnode: '([^']+)'/g,
  /wanted: \{[^}]*"node":"([^"]+)"/g,
  /engine "node" is incompatible.*?Expected version "([^"]+)"/g,
];

/** Errors that occur if Node.js lacks a feature, each with the first version that has the feature. */
const MISSING_FEATURES: readonly { error: RegExp; range: string }[] = [
  { error: /No such built-in module: node:sqlite/, range: '>=22.13' },
  {
    error: /Unknown file extension "\.[cm]?ts"|^\/.*\.[cm]?ts:\d+\n.*\n.*\^\n\nSyntaxError: /m,
    range: '>=22.18',
  },
];

/** Returns the versions of Node.js that the errors in a log ask for, as ranges such as “>=22.13”. */
function findRangesInLog(log: string): string[] {
  const printedRanges = REQUIRED_VERSION.flatMap((pattern) =>
    Array.from(log.matchAll(pattern), (match) => match[1] ?? ''),
  );
  const missingFeatures = MISSING_FEATURES.filter(({ error }) => error.test(log));
  return [...printedRanges, ...missingFeatures.map(({ range }) => range)];
}

/** Advises the user to install a newer Node.js if the failed version of the app requires one. */
export async function getAdviceToInstallNewerNode(
  appFolder: string,
  appLog: string,
): Promise<string | null> {
  const { default: semver } = await import('semver');
  const { stdout } = await runCommand('node', ['--version'], appFolder);
  const installed = semver.clean(stdout);
  if (!installed) return null;
  const manifest = await readPackageManifest(getProjectFiles(appFolder));
  const requiredRanges = [
    getRecordOrEmptyObject(manifest?.engines).node,
    ...findRangesInLog(appLog),
  ];

  // For each requirement that the installed version doesn't meet, finds the lowest version above the installed one that
  // meets the requirement.
  const minimumVersions = requiredRanges.flatMap((range) => {
    if (typeof range !== 'string' || !semver.validRange(range)) return [];
    if (semver.satisfies(installed, range)) return [];
    const alternatives = range.split('||').flatMap((part) => semver.minVersion(part) ?? []);
    const newerAlternatives = alternatives.filter((version) => semver.gt(version, installed));
    return semver.sort(newerAlternatives).slice(0, 1);
  });
  const [requiredVersion] = semver.rsort(minimumVersions);
  if (!requiredVersion) return null;
  const shortVersion = requiredVersion.version.replace(/(?:\.0)+$/, '');
  return `The app requires Node.js ${shortVersion} or newer, but version ${installed} is installed. Install a newer version, restart Vostrel, then publish again.`;
}
