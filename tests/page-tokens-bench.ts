/**
 * Part of `npm run bench:agent`. Prints how many characters the model receives for each link and field of a page,
 * without the page's text.
 */
import { it } from 'vitest';
import { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { BrowserSnapshotResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { createBrowserToolDefinitions } from '../app/features/browser-workspace/main/tools/tool-definitions';
import { AgentAtWork } from './agent-with-simulated-models';
import { startBrowserProgram } from './browser-fixture';
import { serveSite } from './guest-fixture';

/**
 * Each word goes unescaped into a path, an `id` and a field name, so it must contain no quotes and
 * occur only once. The 20 words give 20 links and 20 fields.
 */
const TOPICS =
  'Name Street Town Country Phone Mail Company Size Colour Fabric Amount Voucher Gift Note Day Hour Carrier Account Password Question';
const topics = TOPICS.split(' ');
const links = topics.map((topic) => `<li><a href="/help/${topic}">About ${topic}</a></li>`);
const fields = topics.map(
  (topic) => `<label for="${topic}">${topic}</label><input id="${topic}" name="order[${topic}]">`,
);
const PAGE = `<!doctype html><title>Order</title><nav><ul>${links.join('')}</ul></nav><form>${fields.join('')}</form>`;

it("measures how many characters a page snapshot adds to the model's prompt per element", async () => {
  const site = await serveSite({ '/order': PAGE });
  const browser = await startBrowserProgram();
  const look = { name: 'browser_snapshot', arguments: { include_image: false } };
  // The simulated model calls the snapshot tool in its first reply and answers with text in its
  // second, so one question leads to two model requests.
  const agent = await AgentAtWork.start(
    [{ calls: [look] }, { text: 'I see.' }],
    {},
    createBrowserToolDefinitions(),
  );
  const call = (name: string, input: object) =>
    browser.program.runCommand({ script: `return call('${name}', ${JSON.stringify(input)})` });

  await call('browser_navigate', { url: `${site.origin}/order` });
  const seen = (await call('browser_snapshot', look.arguments)) as BrowserSnapshotResult;
  // Not awaited yet, because the answer can't come before the tool request below has been
  // completed with the snapshot.
  const answer = agent.ask('Look at the page.');
  const { requestId } = await agent.runtime.event('sidecar.desktop_tool_request');
  const outcome = { $case: 'browserSnapshot' as const, browserSnapshot: seen };
  await agent.runtime.call('completeDesktopTool', {
    requestId: String(requestId),
    error: '',
    toolResult: ToolResult.fromPartial({ outcome }),
  });
  await answer;

  // The last request follows the tool's result, so its last message holds what the model was told
  // about the page.
  const { messages } = JSON.parse(agent.providers.requests.at(-1)?.body ?? '');
  const told = JSON.stringify(messages.at(-1).content);
  const { visible_text, elements } = JSON.parse(seen.snapshotJson);
  const shown = elements.filter(({ tag }: { tag: string }) => tag === 'a' || tag === 'input');
  // The divisor must be the full 40 elements. If the snapshot left some out, the average would
  // describe a different page.
  if (shown.length !== 2 * topics.length) throw new Error(`It shows ${shown.length} elements.`);
  // With 9,000 characters told and 1,000 of them page text, the result would be 8,000 / 40 =
  // 200.00.
  const characters = told.length - JSON.stringify(visible_text).length;
  process.stdout.write(`page-tokens\t${(characters / shown.length).toFixed(2)}\n`);

  await agent.stop();
  await browser.stop();
  site.close();
});
