import {
  type GitSetting,
  gitSettingsFromEnvironment,
  withGitSettings,
} from '../../../base/node/git';

const HELPER = /^credential\.(https:.+)\.helper$/;

/**
 * What the desktop gives for git concerns the project's repository, but its environment also takes away
 * the user's own ways to sign in elsewhere. An agent's command may need those.
 */
export function limitGitSettingsToRepository(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const settings = gitSettingsFromEnvironment(environment).flatMap(
    ({ key, value }): GitSetting[] => {
      const [, url] = HELPER.exec(key) ?? [];
      if (!url) return /^(?:http|url)\.https:/.test(key) ? [{ key, value }] : [];
      return [
        // The empty one keeps the user's own helpers out.
        { key, value: '' },
        { key, value },
        { key: `credential.${url}.useHttpPath`, value: 'true' },
      ];
    },
  );
  return withGitSettings({}, settings);
}
