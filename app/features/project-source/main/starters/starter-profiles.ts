import type { TemplateStarter } from './starter-source';

export interface StarterProfile {
  repository: string;
  /** Where the folders `components` and `lib` belong, such as `frontend/src/`. Empty for the project's root. */
  sourceRoot: string;
  stylesheet: string;
  /** The path of the file with the licenses of the components. The built application contains it, too. */
  publicLicense: string;
  files: Record<string, string>;
}

const configuration = (...names: string[]) =>
  Object.fromEntries(
    ['package.json', 'tsconfig.json', 'postcss.config.mjs', 'components.json', 'pnpm-lock.yaml']
      .concat(names)
      .map((name) => [name, name]),
  );

export const STARTER_PROFILES: Record<TemplateStarter, StarterProfile> = {
  nextjs: {
    repository: 'vostrelhq/starter-nextjs',
    sourceRoot: '',
    stylesheet: 'app/globals.css',
    publicLicense: 'public/vostrel-foundation-LICENSE.txt',
    files: {
      ...configuration(),
      'layout.tsx': 'app/layout.tsx',
      'page.tsx': 'app/page.tsx',
    },
  },
  'vite-fastapi': {
    repository: 'vostrelhq/starter-vite-fastapi',
    sourceRoot: 'frontend/src/',
    stylesheet: 'frontend/src/globals.css',
    publicLicense: 'frontend/public/vostrel-foundation-LICENSE.txt',
    files: {
      ...configuration('vite.config.ts'),
      'main.tsx': 'frontend/src/main.tsx',
      'index.html': 'frontend/index.html',
      'vite-env.d.ts': 'frontend/src/vite-env.d.ts',
    },
  },
};
