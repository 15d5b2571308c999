/*
 * Runs the import checker as a separate process on small source trees and compares what it
 * reports. Each test gets its own temporary folder, whose path is shared through `root`. `check`
 * writes the given files there, starts the script with that folder as its argument, and returns
 * the exit status and the reported faults. One test covers forbidden imports with their full
 * messages, the other covers imports that must pass.
 */
import { spawnSync } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';

let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'imports-'));
  // Creates these folders even if a test puts no files in them, as the second test does with
  // `base`.
  for (const folder of ['base', 'app', 'local', 'vostrel-sidecar-runtime']) {
    await mkdir(join(root, folder));
  }
});
afterEach(() => rm(root, { recursive: true }));

async function check(files: Record<string, string>) {
  for (const [file, text] of Object.entries(files)) {
    // `writeFile` doesn't create parent folders. With `recursive`, a folder that already exists is
    // no error.
    await mkdir(dirname(join(root, file)), { recursive: true });
    await writeFile(join(root, file), text);
  }
  const script = join(import.meta.dirname, 'check-imports.mjs');
  const { status, stderr } = spawnSync(process.execPath, [script, root], { encoding: 'utf8' });
  // Keeps only the text before the first blank line, with one fault per line. Sorting makes the
  // result independent of the order in which the script visits files. Empty output gives `['']`,
  // not an empty list.
  return { status, faults: stderr.split('\n\n')[0]?.split('\n').sort() };
}

it('check-imports reports forbidden imports, and says how to avoid them', async () => {
  // The imports vary in form too: type-only, spread over several lines, dynamic, and `fs` without
  // the `node:` prefix. `custody/i.ts` and `deployments/publish.ts` import each other, but only
  // the import from the lower layer is a fault.
  const { status, faults } = await check({
    'app/features/project-source/main/custody/i.ts': "import '../deployments/publish';",
    'app/features/project-source/main/deployments/publish.ts': "import '../custody/i';",
    'app/main/a.ts': "import { chromium } from 'playwright-core';",
    'app/main/backend/j.ts': "import type { Git } from '../services/git';",
    'app/main/services/git.ts': "import '../backend/j';",
    'app/renderer/kit/b.ts': "import {\n  cloudApi,\n} from '../services/cloud/cloud-api';",
    'app/renderer/rail/c.ts': "import { spawn } from 'node:child_process';",
    'app/renderer/rail/d.ts': "const fs = await import('fs');",
    'app/renderer/rail/e.ts': 'void window.DesktopBridge?.restartApp();',
    'app/renderer/rail/f.ts': "import { rail } from './rail-fixture';",
    'app/renderer/rail/g.ts': "import { Popover } from 'radix-ui';",
    'app/renderer/rail/rail-fixture.ts': '',
    'app/renderer/services/cloud/cloud-api.ts': '',
    'base/common/h.ts': "import { helper } from 'unheard-of';",
  });
  const noNode =
    'The window can’t use Node.js. Do this in the main process, and call it through app/renderer/services/platform/main-process.ts.';
  const moveDown = (room: string) =>
    `Receive it as a parameter, or move the shared code to "${room}" or a lower layer.`;
  // Must stay in sorted order, like `faults`. The comparison covers the whole list, so it also
  // fails if one of the four other files is reported.
  expect(faults).toEqual([
    `app/features/project-source/main/custody/i.ts may not import app/features/project-source/main/deployments/publish.ts: "deployments" is a higher layer than "custody". ${moveDown('custody')}`,
    'app/main/a.ts may not use playwright-core. It is only for tests. The application uses app/shell for its windows.',
    `app/main/backend/j.ts may not import app/main/services/git.ts: "services" is a higher layer than "backend". ${moveDown('backend')}`,
    'app/renderer/kit/b.ts may not import app/renderer/services/cloud/cloud-api.ts. "app/renderer/kit" may import itself, base/common, app/shared, app/renderer/styles, build.',
    `app/renderer/rail/c.ts may not use node:child_process. ${noNode}`,
    `app/renderer/rail/d.ts may not use fs. ${noNode}`,
    'app/renderer/rail/e.ts may not use window.DesktopBridge. Call the main process through app/renderer/services/platform/main-process.ts instead.',
    'app/renderer/rail/f.ts may not import app/renderer/rail/rail-fixture.ts: it is for tests. Move what the application needs to a separate file.',
    'app/renderer/rail/g.ts may not use radix-ui. Only these files and folders may import radix-ui: app/renderer/kit, app/renderer/quotes/selection-bubble.tsx. Use their exports instead.',
    'base/common/h.ts may not use unheard-of. To allow this import, add the package to MAY_USE in scripts/check-imports.mjs.',
  ]);
  expect(status).toBe(1);
});

it('check-imports reports nothing if only tests break the import rules', async () => {
  // The test file and the fixture contain imports that the first test expects to be reported in
  // ordinary files. `main-process.ts` may use `window.DesktopBridge`, unlike `e.ts` above.
  const { status } = await check({
    'app/main/a.ts': "import { readFile } from 'node:fs/promises';\nimport { z } from 'zod';",
    'app/renderer/rail/b.tsx':
      "import { useState } from 'react';\nimport { Button } from '../kit';",
    'app/renderer/rail/b.test.tsx':
      "import { chromium } from 'playwright-core';\nimport { rail } from './rail-fixture';",
    'app/renderer/rail/rail-fixture.ts': "import { join } from 'node:path';",
    'app/renderer/services/platform/main-process.ts': 'void window.DesktopBridge?.restartApp();',
    'app/renderer/kit/index.ts': '',
  });
  expect(status).toBe(0);
});
