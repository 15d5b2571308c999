/*
 * Checks how the device ID, device name and session ID outlast restarts and damaged files. A
 * restart is imitated by creating another `SessionStorage` on the same folders, so a value that
 * matches in both must have been stored. Between the two, the tests change or remove the file
 * directly.
 */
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
  // Lies inside the home folder, so removing that folder cleans up both.
  userDataPath = join(homeFolder, 'user-data');
  mkdirSync(userDataPath);
  file = join(userDataPath, 'vostrel-session.json');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  rmSync(homeFolder, { recursive: true });
  vi.restoreAllMocks();
});

it('SessionStorage keeps the ID and name of the device when the computer is renamed', () => {
  const first = new SessionStorage({
    userDataPath,
    homeFolder,
    // The leading space is removed and the 200 letters are cut to 128.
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
  'SessionStorage creates a new device ID if its file is damaged: %s',
  (content) => {
    writeFileSync(file, content);
    // `getMachineId` is taken off its object here, so it has to work without `this`.
    const { getMachineId } = new SessionStorage({ userDataPath, homeFolder });
    expect(getMachineId()).toMatch(/^[0-9a-f]{8}-/);
    expect(new SessionStorage({ userDataPath, homeFolder }).getMachineId()).toBe(getMachineId());
  },
);

it('SessionStorage recovers the device ID from a truncated file', () => {
  const first = new SessionStorage({ userDataPath, homeFolder });
  first.setSessionId('one');
  // The cut loses the session ID, which becomes null, while the device ID must survive.
  writeFileSync(file, readFileSync(file, 'utf8').slice(0, 70));
  const second = new SessionStorage({ userDataPath, homeFolder });
  expect([second.getMachineId(), second.getSessionId()]).toEqual([first.getMachineId(), null]);
});

it('SessionStorage recovers the device ID after its file or folder was lost', () => {
  const { getMachineId } = new SessionStorage({ userDataPath, homeFolder });
  const again = () => new SessionStorage({ userDataPath, homeFolder }).getMachineId();
  writeFileSync(file, '\0'.repeat(200));
  expect(again()).toBe(getMachineId());
  // Nothing is left in this folder, so the ID has to come from a place outside it.
  rmSync(userDataPath, { recursive: true });
  expect(again()).toBe(getMachineId());
});

it('SessionStorage fails if its file cannot be read, instead of creating a new device ID', () => {
  // A folder in place of the file makes reading fail in another way than a missing file does.
  mkdirSync(file);
  expect(() => new SessionStorage({ userDataPath, homeFolder })).toThrow(`${file} cannot be read`);
});

it('SessionStorage returns a device name even if it cannot be stored', () => {
  const storage = new SessionStorage({ userDataPath, homeFolder, hostName: () => 'desk' });
  // The constructor has already created the file. Blocking its path afterwards makes the later
  // attempt to store the name fail.
  rmSync(file);
  mkdirSync(file);
  expect(storage.getDeviceName()).toBe('desk');
});
