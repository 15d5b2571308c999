import { expect, it } from 'vitest';
import type { EventStream } from '../event-stream';
import { DesktopTools } from './desktop-tools';

it('covers all use of pages by one lasting permission, looking at them and each program by others', () => {
  const tools = new DesktopTools({} as EventStream);
  const define = (name: string, type: string) => ({ name, description: '', capability: { type } });
  tools.replace([
    ...['browser_click', 'browser_fill', 'browser_snapshot'].map((name) => define(name, 'browser')),
    define('preview_configure', 'preview'),
  ]);
  const subjectOf = (name: string, input = {}) =>
    tools.offered.find((tool) => tool.name === name)?.view(input).subject;
  expect(subjectOf('browser_fill')).toBe(subjectOf('browser_click'));
  expect(subjectOf('browser_snapshot')).not.toBe(subjectOf('browser_click'));
  const start = (script: string) =>
    subjectOf('preview_configure', { command: 'npm', args: ['run', script] });
  expect(start('dev')).not.toBe(start('other'));
});
