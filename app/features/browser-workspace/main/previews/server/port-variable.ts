import { getRecordOrEmptyObject } from '../../../../../../base/common/is-record';
import { appendTextOfCalledScripts } from '../../../../../../base/node/project/called-scripts';
import { readPackageManifest } from '../../../../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../../../../base/node/project/project-files';
import { getPort } from '../../../../../shared/loopback-url';
import type { PreviewConfig } from '../../../contract/previews';

const PORT_VARIABLE = /\$(?:PORT\b|\{PORT\b)/;

/**
 * Sets the environment variable PORT only for commands that contain "$PORT". Otherwise, an API server started by the
 * same command could take the port that is meant for the app.
 */
export async function addPortVariableIfCommandUsesIt(
  config: PreviewConfig,
): Promise<PreviewConfig> {
  const { cwd, command, args, env, expectedUrl, shell } = config;
  const line = shell?.enabled ? shell.command : [command, ...args].join(' ');
  const { scripts } = (await readPackageManifest(getProjectFiles(cwd))) ?? {};
  if (!PORT_VARIABLE.test(appendTextOfCalledScripts(line, getRecordOrEmptyObject(scripts))))
    return config;
  return { ...config, env: { PORT: String(getPort(new URL(expectedUrl))), ...env } };
}

/** Replaces "$PORT" in the arguments, as a shell would do. The command runs without a shell. */
export const insertPortIntoArguments = (
  args: readonly string[],
  port: string | undefined,
): string[] =>
  args.map((argument) => (port ? argument.replace(/\$(?:PORT\b|\{PORT\})/g, port) : argument));
