import { hasText } from '../../common/non-empty-text';
import { withCalledScripts } from './called-scripts';

/** They make pages, and show them meanwhile or afterwards. Those that also serve whole apps leave none then. */
const TOOLS = [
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

/** After variables: the package manager, if one is asked, and the name of a script or a program. */
const CALL =
  /^(?:(?:\w+=\S*|cross-env|npx|-\S+)\s+)*((?:npm|pnpm|yarn|bun)\s+(?:(?:run|exec|-\S+)\s+)*)?(?:(?:\.\/)?node_modules\/\.bin\/|@\w+\/)?(\S+)/;

/** Whether a script does nothing but show the project while it is developed, or what its build has left. */
export function showsBuild(script: string, scripts: Readonly<Record<string, unknown>>): boolean {
  // A script that names the port is meant for publishing, unless it starts a development server.
  if (/\$\{?PORT\b/.test(script) && !/\bnext dev\b/.test(script)) return false;
  return script.split('&&').every((step) => {
    const [, manager, name = ''] = CALL.exec(step.trim()) ?? [];
    const { [name]: called, ...others } = scripts;
    if (/[&|;]/.test(step)) return false;
    if (!manager || !hasText(called)) return TOOLS.includes(name);
    // The project was built already.
    return name === 'build' || showsBuild(called, others);
  });
}

/** Whether a script does nothing but start the development server of Next.js. */
export const isNextDevelopmentServer = (
  script: string,
  scripts: Readonly<Record<string, unknown>>,
): boolean =>
  showsBuild(script, scripts) && /\bnext dev\b/.test(withCalledScripts(script, scripts));
