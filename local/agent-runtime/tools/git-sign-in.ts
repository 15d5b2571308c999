import {
  type GitSetting,
  readGitSettingsFromEnvironment,
  withGitSettings,
} from '../../../base/node/git';

const HELPER = /^credential\.(?<url>https:.+)\.helper$/;

/**
 * Limits the desktop's git settings to the project's repository. Otherwise, they would disable the user's own
 * credentials for other repositories.
 */
export function restrictGitCredentialsToTheirUrls(
  environment: NodeJS.ProcessEnv,
): NodeJS.ProcessEnv {
  const settings = readGitSettingsFromEnvironment(environment).flatMap(
    ({ key, value }): GitSetting[] => {
      const url = HELPER.exec(key)?.groups?.url;
      if (!url) {
        const isForAddress = /^(?:http|url)\.https:/.test(key);
        return isForAddress ? [{ key, value }] : [];
      }
      return [
        // An empty value makes git ignore the user's own credential helpers.
        { key, value: '' },
        { key, value },
        { key: `credential.${url}.useHttpPath`, value: 'true' },
      ];
    },
  );
  return withGitSettings({}, settings);
}
