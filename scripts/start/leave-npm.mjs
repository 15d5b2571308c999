/**
 * npm has its scripts find the programs of their own folder, and its settings, first. Agents' commands and
 * published apps would inherit that: there it hides the system's programs and a project's own `.npmrc`.
 */
export function leaveNpm(env) {
  if (!env.npm_lifecycle_event) return;
  for (const name of Object.keys(env)) {
    // What a user sets for npm himself is in capitals, or in files that npm reads again.
    if (/^(npm_.*|INIT_CWD|NODE|COLOR)$/.test(name)) delete env[name];
  }
  // The last folder that npm puts before the user's.
  env.PATH = env.PATH.replace(/^.*?\/node-gyp-bin:/, '');
}
