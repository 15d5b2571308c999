import { runCommand } from '../../../base/node/git';
import { getGitExecutablePath } from '../git-host/host-git';

/** Matches a default port or local address in code, such as `process.env.PORT ?? 3000`. */
const DEFAULT = String.raw`env(\.|\[.)[A-Z][A-Z0-9_]*(.\])? *(\?\?|\|\|) *['"]?(http://localhost:)?[0-9]+`;
const PARTS = /(?<name>[A-Z][A-Z\d_]*)\W+(?<addressStart>http:\/\/localhost:)?(?<port>\d+)$/;
const EXCLUSIONS = ['test', 'spec', 'e2e', '.config.'].map((name) => `:!*${name}*`);

/**
 * Advises the user to set a variable whose default is the app's address during development, as in `BASE_URL ??
 * 'http://localhost:3000'`. The check of the first page can't find this, because many apps write such links only later.
 */
export async function adviseToReplaceLocalhostAddress(
  appFolder: string,
  appVariables: Readonly<Record<string, string>>,
  publicAddress: string,
): Promise<string | null> {
  const args = ['grep', '-hoIE', DEFAULT, '--', '*.js', '*.mjs', '*.cjs', '*.ts', ...EXCLUSIONS];
  const { stdout } = await runCommand(getGitExecutablePath(), args, appFolder);
  const ownPorts: string[] = [];
  const defaultAddresses: { variable: string; port: string }[] = [];
  for (const line of stdout.split('\n')) {
    // A line contains, for example, `env.PORT ?? 3000` or `env.BASE_URL ?? 'http://localhost:3000`.
    const { name, addressStart, port } = PARTS.exec(line)?.groups ?? {};
    if (!name || !port) continue;
    if (addressStart) defaultAddresses.push({ variable: name, port });
    if (name === 'PORT') ownPorts.push(port);
  }

  // Finds an unset variable whose default value is a local address with the port on which the app listens. Such an
  // address refers to the app itself.
  const ownAddress = defaultAddresses.find(
    ({ variable, port }) => ownPorts.includes(port) && !appVariables[variable],
  );
  if (!ownAddress) return null;
  return `The app uses http://localhost:${ownAddress.port} as its own address. Add the variable ${ownAddress.variable} with the value ${publicAddress}, and publish again.`;
}
