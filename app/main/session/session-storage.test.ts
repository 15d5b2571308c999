import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { SessionStorage } from './session-storage';

let userDataPath: string;
let file: string;
beforeEach(() => {
  userDataPath = mkdtempSync(join(tmpdir(), 'session-storage-'));
  file = join(userDataPath, 'vostrel-session.json');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  rmSync(userDataPath, { recursive: true });
  vi.restoreAllMocks();
});

it('knows this device by one id and one name for ever', () => {
  const first = new SessionStorage({ userDataPath, hostName: () => ` ${'a'.repeat(200)}` });
  const machineId = first.getMachineId();
  expect(machineId).toMatch(/^[0-9a-f]{8}-/);
  expect(first.getDeviceName()).toBe('a'.repeat(128));

  const second = new SessionStorage({ userDataPath, hostName: () => 'renamed' });
  expect(second.getMachineId()).toBe(machineId);
  expect(second.getDeviceName()).toBe('a'.repeat(128));
});

it.each(['', '{"machineId": "a', '[1]', 'null', '{"machineId": 5}'])(
  'starts anew from a damaged file: %s',
  (content) => {
    writeFileSync(file, content);
    const { getMachineId } = new SessionStorage({ userDataPath });
    expect(getMachineId()).toMatch(/^[0-9a-f]{8}-/);
    expect(new SessionStorage({ userDataPath }).getMachineId()).toBe(getMachineId());
  },
);

it('is the same device after its file was cut off in the middle', () => {
  const first = new SessionStorage({ userDataPath });
  first.setSessionId('one');
  writeFileSync(file, readFileSync(file, 'utf8').slice(0, 70));
  const second = new SessionStorage({ userDataPath });
  expect([second.getMachineId(), second.getSessionId()]).toEqual([first.getMachineId(), null]);
});

it.each(['', '\0'.repeat(200)])('is the same device after its file was emptied: %j', (content) => {
  const first = new SessionStorage({ userDataPath });
  writeFileSync(file, content);
  expect(new SessionStorage({ userDataPath }).getMachineId()).toBe(first.getMachineId());
});

it('makes no new identity while the old one cannot be read', () => {
  mkdirSync(file);
  expect(() => new SessionStorage({ userDataPath })).toThrow(`${file} cannot be read`);
});

it('names the device also when there is no room to write the name down', () => {
  const storage = new SessionStorage({ userDataPath, hostName: () => 'desk' });
  rmSync(file);
  mkdirSync(file);
  expect(storage.getDeviceName()).toBe('desk');
});
