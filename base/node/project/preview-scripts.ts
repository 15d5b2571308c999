import { hasText } from '../../common/non-empty-text';

/** Programs that build pages, or serve them for previews. */
const PAGE_TOOLS = [
  'ng',
  'astro',
  'craco',
  'docusaurus',
  'eleventy',
  'ember',
  'expo',
  'farm',
  'gatsby',
  'ionic',
  'next',
  'nuxi',
  'nuxt',
  'parcel',
  'quasar',
  'react-router',
  'react-router-serve',
  'react-scripts',
  'rsbuild',
  'rspress',
  'serve',
  'slidev',
  'tsc',
  'vinxi',
  'vite',
  'vue-cli-service',
  'vue-tsc',
  'webpack',
  'webpack-dev-server',
];

/**
 * Matches the beginning of a command, up to the name of the script or program that it runs. The first group is the
 * package manager, if there is one. The second group is the name of the script or program. For example, the groups are
 * "npm run " and "dev" in "NODE_ENV=test npm run dev".
 */
const CALLED_SCRIPT_OR_PROGRAM =
  /^(?:(?:\w+=\S*|cross-env|npx|-\S+)\s+)*((?:npm|pnpm|yarn|bun)\s+(?:(?:run|exec|-\S+)\s+)*)?(?:(?:\.\/)?node_modules\/\.bin\/|@\w+\/)?(\S+)/;

/**
 * Returns whether a script is only meant for previews: it starts a development server, or serves the files that the
 * build has created.
 */
export function isDevOrPreviewServerScript(
  script: string,
  projectScripts: Readonly<Record<string, unknown>>,
): boolean {
  // A script that uses PORT can also start the published app, because hosts set PORT too. So it doesn't count as
  // preview-only.
  if (/\$\{?PORT\b/.test(script)) return false;
  return script.split('&&').every((step) => {
    if (/[&|;]/.test(step)) return false;
    const [, manager, scriptOrProgram = ''] = CALLED_SCRIPT_OR_PROGRAM.exec(step.trim()) ?? [];
    // Removes the called script from the list, so that a script that calls itself doesn't cause an endless recursion.
    const { [scriptOrProgram]: calledScript, ...otherScripts } = projectScripts;
    const callsScript = manager && hasText(calledScript);
    if (!callsScript) return PAGE_TOOLS.includes(scriptOrProgram);
    // In a script such as "npm run build && vite preview", only the part after "&&" starts a server. So the call of
    // "build" doesn't matter here.
    return scriptOrProgram === 'build' || isDevOrPreviewServerScript(calledScript, otherScripts);
  });
}
