import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { makeProject } from './large-project';

/** A project in which the benchmark's simulated agents work. */
export interface BenchmarkProject {
  starter?: string;
  fill(folder: string): Promise<unknown>;
  /** The command that must be run in a new checkout before anything else. */
  install?: string;
  page: { path: string; content: string; address: string };
  server(port: number): { command: string; args: string[] };
  cart: { path: string; content: string; wrong: string; right: string };
}

async function write(folder: string, files: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
}

const feature = (n: number) => `import { priceOf } from '../shop/price.mjs';
export const price${n} = priceOf(${n});
export const double${n} = 2 * priceOf(${n});
`;

const SHOP = {
  'shop/cart.mjs': 'export const total = (cart) => cart.reduce((sum, price) => sum - price, 0);\n',
  'tests/cart.test.mjs': `import assert from 'node:assert';
import { test } from 'node:test';
import { total } from '../shop/cart.mjs';
test('total returns the sum of all prices in the cart', () => assert.equal(total([1, 2]), 3));
`,
  ...Object.fromEntries(
    Array.from({ length: 40 }, (_, n) => [`features/feature-${n}.mjs`, feature(n)]),
  ),
};

const SERVER = `import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
createServer(({ url }, response) => {
  response.setHeader('Content-Type', 'text/html');
  response.end(readFileSync('pages' + (url === '/' ? '/index' : url) + '.html'));
}).listen(process.argv[2] ?? process.env.PORT, process.env.HOST ?? 'localhost');
`;
const LOCK = Array.from({ length: 400 }, (_, n) => [
  `node_modules/cart-${n}`,
  { version: '1.0.0' },
]);

export const BENCHMARK_PROJECTS: Record<string, BenchmarkProject> = {
  starter: {
    starter: 'nextjs',
    fill: (folder) => write(folder, SHOP),
    install: 'npx --yes pnpm install',
    page: {
      path: 'app/prices/page.tsx',
      content: 'export default function Page() {\n  return <h1>Prices</h1>;\n}\n',
      address: '/prices',
    },
    server: (port) => ({ command: 'npm', args: ['run', 'dev', '--', '--port', String(port)] }),
    cart: {
      path: 'app/cart/page.tsx',
      content: `const count: number = 'none';\n\nexport default function Page() {\n  return <h1>Cart: {count}</h1>;\n}\n`,
      wrong: `'none'`,
      right: '0',
    },
  },
  large: {
    async fill(folder) {
      await makeProject(folder);
      await write(folder, {
        ...SHOP,
        'server.mjs': SERVER,
        'pages/index.html': '<h1>Shop</h1>',
        'package-lock.json': JSON.stringify({ packages: Object.fromEntries(LOCK) }, null, 2),
        'package.json': JSON.stringify({
          scripts: {
            build: 'for file in shop/*.mjs; do node --check $file || exit 1; done',
            start: 'node server.mjs',
          },
        }),
      });
    },
    page: { path: 'pages/prices.html', content: '<h1>Prices</h1>', address: '/prices' },
    server: (port) => ({ command: 'node', args: ['server.mjs', String(port)] }),
    cart: {
      path: 'shop/rebate.mjs',
      content: 'export const rebate = ;\n',
      wrong: 'rebate = ;',
      right: 'rebate = 0;',
    },
  },
};
