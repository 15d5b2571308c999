import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** npm tells its scripts these of itself, whatever its user has set. */
const OF_NPM =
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
 * npm has its scripts find the programs of their own folder, and its settings, first. Agents' commands and
 * published apps would inherit that: there it hides the system's programs and a project's own `.npmrc`.
 */
export function leaveNpm(env) {
  if (!env.npm_lifecycle_event) return;
  const files = [env.npm_config_userconfig, env.npm_config_globalconfig, '.npmrc'];
  // In its built-in settings, Debian's npm names a prefix, with which nvm refuses to work.
  if (env.npm_execpath) files.push(join(dirname(env.npm_execpath), '..', 'npmrc'));
  // npm reads them there again. Others are the user's own variables.
  const inFiles = new Set(files.flatMap(settingsIn));
  // Where the user has set no other place for global packages, npm names that of Node.js, or of `--prefix`.
  const { npm_config_prefix: prefix, npm_config_local_prefix, npm_node_execpath } = env;
  if (prefix === npm_config_local_prefix || npm_node_execpath?.startsWith(prefix)) {
    inFiles.add('prefix');
  }
  for (const name of Object.keys(env)) {
    const [, setting] = /^npm_config_(.*)/.exec(name) ?? [];
    const isAdded = setting
      ? OF_NPM.test(setting) || inFiles.has(setting)
      : /^(npm_.*|INIT_CWD|NODE|COLOR)$/.test(name);
    if (isAdded) delete env[name];
  }
  // A script that was started by another has them twice; a terminal that was opened by one, behind the user's.
  env.PATH = env.PATH.replace(/^(([^:]*\/node_modules\/\.bin:)+[^:]*\/node-gyp-bin:)+/, '');
}
