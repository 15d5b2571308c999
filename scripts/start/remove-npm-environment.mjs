import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** Matches the settings that npm always passes to its scripts, whatever the user has configured. */
const NPM_OWN_SETTINGS =
  /^(user_agent|noproxy|local_prefix|global_prefix|npm_version|node_gyp|init_module|allow_scripts|loglevel)$/;

function settingsIn(file) {
  try {
    const names = readFileSync(file, 'utf8').matchAll(/^\s*([\w-]+)/gm);
    return Array.from(names, ([, name]) => name.replaceAll('-', '_'));
  } catch {
    return [];
  }
}

/**
 * Removes the environment variables and PATH entries that npm adds for its scripts. Otherwise, agents' commands and
 * published apps would inherit them, and use npm's settings instead of the project's own.
 */
export function removeNpmEnvironment(env) {
  if (!env.npm_lifecycle_event) return;
  const settingsFiles = [env.npm_config_userconfig, env.npm_config_globalconfig, '.npmrc'];
  // On Debian, npm's built-in settings file sets `prefix`, which prevents nvm from working.
  if (env.npm_execpath) settingsFiles.push(join(dirname(env.npm_execpath), '..', 'npmrc'));
  // Keeps `npm_config_` variables that don't come from npm's settings files, because the user may have set them.
  const settingsToRemove = new Set(settingsFiles.flatMap(settingsIn));
  const { npm_config_prefix: prefix, npm_config_local_prefix, npm_node_execpath } = env;
  const isPrefixFromNpm =
    prefix === npm_config_local_prefix || npm_node_execpath?.startsWith(prefix);
  if (isPrefixFromNpm) settingsToRemove.add('prefix');

  for (const name of Object.keys(env)) {
    const setting = /^npm_config_(?<setting>.*)/.exec(name)?.groups.setting;
    const isAddedByNpm = setting
      ? NPM_OWN_SETTINGS.test(setting) || settingsToRemove.has(setting)
      : /^(npm_.*|INIT_CWD|NODE|COLOR)$/.test(name);
    if (isAddedByNpm) delete env[name];
  }
  // Removes the folders that npm adds to the beginning of PATH; nested npm scripts add several. If PATH begins with any
  // other folder, leaves it unchanged.
  env.PATH = env.PATH.replace(/^(([^:]*\/node_modules\/\.bin:)+[^:]*\/node-gyp-bin:)+/, '');
}
