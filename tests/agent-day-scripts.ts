import type { BenchmarkProject } from './agent-day-projects';
import type { ModelStep } from './simulated-providers';

/** Scripts that simulate a model in the benchmark `agent-day-bench.ts`. They react to the results of the tools. */

const SIDE_BY_SIDE = 10;

/**
 * A generator that yields the model's responses, receives the results of their tool calls, and returns the final
 * answer.
 */
export type ScriptedAgent = Generator<ModelStep, string, string[]>;

const use = (name: string, input: object = {}): ModelStep => ({
  calls: [{ name, arguments: input as Record<string, unknown> }],
});

/** Takes a snapshot of the page, and repeats that if the page was reloaded in the meantime. */
function* lookAtPage(): ScriptedAgent {
  for (;;) {
    const [seen = ''] = yield use('browser_snapshot');
    if (!/page changed during|document changed/.test(seen)) return seen;
  }
}

export function* addPage({ page, server, install }: BenchmarkProject, port: number): ScriptedAgent {
  yield use('list_files');
  yield use('write_file', { file_path: page.path, content: page.content });
  if (install) yield use('project_shell', { command: install, timeout_ms: 300_000 });
  const expected_url = `http://localhost:${port}${page.address}`;
  const start = server(port);
  const [answer = ''] = yield use('preview_configure', { cwd: '.', ...start, expected_url });
  if (/absolute/.test(answer)) {
    const [places = ''] = yield use('project_shell', {
      command: `pwd; command -v ${start.command}`,
    });
    const [cwd, command] = places.split('\n');
    yield use('preview_configure', { cwd, command, args: start.args, expected_url });
  }
  yield use('preview_run');
  if (!(yield* lookAtPage()).includes('Prices')) {
    yield use('browser_open', { url: expected_url });
    const again = yield* lookAtPage();
    if (!again.includes('Prices')) throw new Error(`The page is not there: ${again}`);
  }
  return 'The page is there.';
}

export function* repairTest(): ScriptedAgent {
  yield use('project_shell', { command: 'node --test tests/' });
  let [found = ''] = yield use('search_code', { query: 'cart' });
  if (!found.includes('shop/cart.mjs')) {
    [found = ''] = yield use('search_code', { query: 'cart', path_glob: '**/*.mjs' });
  }
  if (!found.includes('shop/cart.mjs')) throw new Error(`The cart is not found: ${found}`);
  yield use('read_file', { file_path: 'shop/cart.mjs' });
  const mended = { old_text: 'sum - price', new_text: 'sum + price' };
  yield use('edit_file', { file_path: 'shop/cart.mjs', ...mended });
  const [checked = ''] = yield use('project_shell', { command: 'node --test tests/' });
  if (!checked.includes('Exit code 0')) throw new Error(`The test still fails: ${checked}`);
  return 'The test passes.';
}

export function* renameFunction(): ScriptedAgent {
  let [found = ''] = yield use('search_code', { query: 'priceOf' });
  if (found.includes('There are more matches.]')) {
    [found = ''] = yield use('search_code', { query: 'priceOf', limit: 500 });
  }
  const files = [...new Set(found.match(/\bfeatures\/[\w-]+\.mjs/g))];
  while (files.length > 0) {
    const change = { old_text: 'priceOf', new_text: 'netPriceOf', replace_all: true };
    const calls = files.splice(0, SIDE_BY_SIDE).map((file_path) => ({
      name: 'edit_file',
      arguments: { file_path, ...change },
    }));
    yield { calls };
  }
  const [left = ''] = yield use('search_code', { query: 'priceOf', case_sensitive: true });
  if (/\bpriceOf/.test(left)) throw new Error(`Some are left: ${left}`);
  return 'The function has its new name.';
}

export function* publish(): ScriptedAgent {
  const [answer = ''] = yield use('publish_current_workspace');
  return answer;
}

export function* publishCart({ cart }: BenchmarkProject): ScriptedAgent {
  yield use('write_file', { file_path: cart.path, content: cart.content });
  const [answer = ''] = yield use('publish_current_workspace');
  return answer.includes('failed') ? yield* repair(cart) : answer;
}

function* repair({ path, wrong, right }: BenchmarkProject['cart']): ScriptedAgent {
  yield use('edit_file', { file_path: path, old_text: wrong, new_text: right });
  return yield* publish();
}

/** Runs the build to find out why it fails, and then fixes the error. */
export function* findAndRepair({ cart, install }: BenchmarkProject): ScriptedAgent {
  const command = [install, 'npm run build'].filter(Boolean).join(' && ');
  yield use('project_shell', { command, timeout_ms: 600_000 });
  return yield* repair(cart);
}
