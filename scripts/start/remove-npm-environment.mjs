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
 * Removes the environment variables that npm adds for its scripts. Otherwise, agents' commands and published apps
 * would inherit them. npm's folders in PATH would hide the system's programs, and its settings would override a
 * project's own `.npmrc`.
 */
export function removeNpmEnvironment(env) {
  if (!env.npm_lifecycle_event) return;
  const files = [env.npm_config_userconfig, env.npm_config_globalconfig, '.npmrc'];
  // Debian's npm has a built-in setting for the prefix. nvm refuses to work if it is in the environment.
  if (env.npm_execpath) files.push(join(dirname(env.npm_execpath), '..', 'npmrc'));
  // Settings from these files can be removed, because npm reads the files again. Other settings are the user's own
  // environment variables.
  const inFiles = new Set(files.flatMap(settingsIn));
  // If the user hasn't configured a folder for global packages, npm sets it to the one of Node.js or of `--prefix`.
  const { npm_config_prefix: prefix, npm_config_local_prefix, npm_node_execpath } = env;
  if (prefix === npm_config_local_prefix || npm_node_execpath?.startsWith(prefix)) {
    inFiles.add('prefix');
  }
  for (const name of Object.keys(env)) {
    const [, setting] = /^npm_config_(.*)/.exec(name) ?? [];
    const isAdded = setting
      ? NPM_OWN_SETTINGS.test(setting) || inFiles.has(setting)
      : /^(npm_.*|INIT_CWD|NODE|COLOR)$/.test(name);
    if (isAdded) delete env[name];
  }
  // Removes npm's folders from the beginning of PATH, where they are repeated if one script has started another. In a
  // terminal that a script has opened, they come after the user's folders, and are kept.
  env.PATH = env.PATH.replace(/^(([^:]*\/node_modules\/\.bin:)+[^:]*\/node-gyp-bin:)+/, '');
}
