import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { SessionStorage } from './session-storage';

let homeFolder: string;
let userDataPath: string;
let file: string;
beforeEach(() => {
  homeFolder = mkdtempSync(join(tmpdir(), 'session-storage-'));
  userDataPath = join(homeFolder, 'user-data');
  mkdirSync(userDataPath);
  file = join(userDataPath, 'vostrel-session.json');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  rmSync(homeFolder, { recursive: true });
  vi.restoreAllMocks();
});

it('knows this device by one id and one name for ever', () => {
  const first = new SessionStorage({
    userDataPath,
    homeFolder,
    hostName: () => ` ${'a'.repeat(200)}`,
  });
  const machineId = first.getMachineId();
  expect(machineId).toMatch(/^[0-9a-f]{8}-/);
  expect(first.getDeviceName()).toBe('a'.repeat(128));

  const second = new SessionStorage({ userDataPath, homeFolder, hostName: () => 'renamed' });
  expect(second.getMachineId()).toBe(machineId);
  expect(second.getDeviceName()).toBe('a'.repeat(128));
});

it.each(['', '{"machineId": "a', '[1]', 'null', '{"machineId": 5}'])(
  'starts anew from a damaged file: %s',
  (content) => {
    writeFileSync(file, content);
    const { getMachineId } = new SessionStorage({ userDataPath, homeFolder });
    expect(getMachineId()).toMatch(/^[0-9a-f]{8}-/);
    expect(new SessionStorage({ userDataPath, homeFolder }).getMachineId()).toBe(getMachineId());
  },
);

it('is the same device after its file was cut off in the middle', () => {
  const first = new SessionStorage({ userDataPath, homeFolder });
  first.setSessionId('one');
  writeFileSync(file, readFileSync(file, 'utf8').slice(0, 70));
  const second = new SessionStorage({ userDataPath, homeFolder });
  expect([second.getMachineId(), second.getSessionId()]).toEqual([first.getMachineId(), null]);
});

it('is the same device after its file was emptied, or the whole folder deleted', () => {
  const { getMachineId } = new SessionStorage({ userDataPath, homeFolder });
  const again = () => new SessionStorage({ userDataPath, homeFolder }).getMachineId();
  writeFileSync(file, '\0'.repeat(200));
  expect(again()).toBe(getMachineId());
  rmSync(userDataPath, { recursive: true });
  expect(again()).toBe(getMachineId());
});

it('makes no new identity while the old one cannot be read', () => {
  mkdirSync(file);
  expect(() => new SessionStorage({ userDataPath, homeFolder })).toThrow(`${file} cannot be read`);
});

it('names the device also when there is no room to write the name down', () => {
  const storage = new SessionStorage({ userDataPath, homeFolder, hostName: () => 'desk' });
  rmSync(file);
  mkdirSync(file);
  expect(storage.getDeviceName()).toBe('desk');
});
