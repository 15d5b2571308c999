// Finds missing programs, and installs them with the system's package manager.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, readFileSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

/** Folders that often contain servers such as databases, but aren't always in PATH. */
const SERVER_FOLDERS = ['/usr/local/bin', '/usr/local/sbin', '/usr/sbin', '/opt/homebrew/bin'];

const onLinux = process.platform === 'linux';
/**
 * Whether this is Ubuntu or a system based on it. Ubuntu's Chromium package can't be used, because it is a snap, which
 * can't access the application's files.
 */
const isUbuntu =
  existsSync('/etc/os-release') &&
  /^ID(_LIKE)?=.*ubuntu/m.test(readFileSync('/etc/os-release', 'utf8'));
const hasDisplay = () => Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** Returns whether programs for a graphical desktop are needed. Tests create a virtual display if there is none. */
const needsDisplay = ({ withTests }) => onLinux && (withTests || hasDisplay());

/**
 * The programs that the application or its tests need:
 * - `names`: The program's possible names. One of them is enough.
 * - `packages`: The name of its package for each package manager that has it.
 * - `isForTests`: Whether only tests need the program.
 * - `isOptional`: Whether the application works without it, except for some functions.
 */
const PROGRAMS = [
  {
    title: 'Chromium (or Google Chrome)',
    names: ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'chrome'],
    paths: [
      '/Applications/Chromium.app/Contents/MacOS/Chromium',
      '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    ],
    setting: 'VOSTREL_CHROMIUM',
    packages: {
      // Also installs Chromium's setuid sandbox, which Chromium needs on systems that forbid unprivileged user
      // namespaces.
      ...(!isUbuntu && { apt: ['chromium', 'chromium-sandbox'] }),
      dnf: 'chromium',
      pacman: 'chromium',
      brew: 'google-chrome',
    },
  },
  {
    title: 'git',
    names: ['git'],
    packages: { apt: 'git', dnf: 'git', pacman: 'git', brew: 'git' },
  },
  {
    title: 'ripgrep',
    names: ['rg'],
    packages: { apt: 'ripgrep', dnf: 'ripgrep', pacman: 'ripgrep', brew: 'ripgrep' },
  },
  {
    title: 'nats-server',
    names: ['nats-server'],
    packages: { apt: 'nats-server', pacman: 'nats-server', brew: 'nats-server' },
  },
  {
    title: 'zenity or kdialog (file dialogs)',
    names: ['zenity', 'kdialog'],
    packages: { apt: 'zenity', dnf: 'zenity', pacman: 'zenity' },
    isNeeded: needsDisplay,
  },
  {
    title: 'xdg-open',
    names: ['xdg-open'],
    packages: { apt: 'xdg-utils', dnf: 'xdg-utils', pacman: 'xdg-utils' },
    isNeeded: needsDisplay,
  },
  {
    title: 'GitHub CLI (gh)',
    names: ['gh'],
    packages: { apt: 'gh', dnf: 'gh', pacman: 'github-cli', brew: 'gh' },
    isOptional: true,
  },
  {
    title: 'gnome-keyring',
    names: ['gnome-keyring-daemon'],
    packages: { apt: 'gnome-keyring', dnf: 'gnome-keyring', pacman: 'gnome-keyring' },
    isForTests: true,
    isOptional: true,
    isNeeded: () => onLinux,
  },
  {
    title: 'dbus-run-session',
    names: ['dbus-run-session'],
    packages: { apt: 'dbus', dnf: 'dbus-daemon', pacman: 'dbus' },
    isForTests: true,
    isOptional: true,
    isNeeded: () => onLinux,
  },
  {
    title: 'Xvfb (virtual display)',
    names: ['Xvfb'],
    packages: { apt: 'xvfb', dnf: 'xorg-x11-server-Xvfb', pacman: 'xorg-server-xvfb' },
    isForTests: true,
    isNeeded: () => onLinux,
  },
  {
    title: 'setxkbmap (keyboard layout)',
    names: ['setxkbmap'],
    packages: { apt: 'x11-xkb-utils', dnf: 'setxkbmap', pacman: 'xorg-setxkbmap' },
    isForTests: true,
    isNeeded: () => onLinux,
  },
  {
    title: 'openbox (window manager)',
    names: ['openbox'],
    packages: { apt: 'openbox', dnf: 'openbox', pacman: 'openbox' },
    isForTests: true,
    isNeeded: () => onLinux,
  },
  {
    title: 'xdotool (keyboard input)',
    names: ['xdotool'],
    packages: { apt: 'xdotool', dnf: 'xdotool', pacman: 'xdotool' },
    isForTests: true,
    isNeeded: () => onLinux,
  },
];

const MANAGERS = [
  {
    name: 'apt',
    program: 'apt-get',
    prepare: ['apt-get', 'update', '-qq'],
    install: ['apt-get', 'install', '-y', '-qq', '--no-install-recommends'],
  },
  { name: 'dnf', program: 'dnf', install: ['dnf', 'install', '-y', '-q'] },
  { name: 'pacman', program: 'pacman', install: ['pacman', '-S', '--needed', '--noconfirm'] },
  { name: 'brew', program: 'brew', install: ['brew', 'install'], isUsers: true },
];

function isExecutable(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Returns the folders in PATH, followed by other folders that often contain server programs such as `nats-server`. */
const programFolders = () => [
  ...(process.env.PATH ?? '').split(delimiter).filter(isAbsolute),
  ...SERVER_FOLDERS,
];

function isInPath(name) {
  const files = process.platform === 'win32' ? [`${name}.exe`, `${name}.cmd`] : [name];
  return programFolders().some((folder) => files.some((file) => isExecutable(join(folder, file))));
}

const isInstalled = ({ names, paths = [], setting }) =>
  Boolean(setting && process.env[setting]) || names.some(isInPath) || paths.some(isExecutable);

export function findMissingPrograms(options) {
  return PROGRAMS.filter(
    (program) =>
      (options.withTests || !program.isForTests) &&
      (program.isNeeded?.(options) ?? true) &&
      !isInstalled(program),
  );
}

const run = (command, errors = 'inherit') =>
  spawnSync(command[0], command.slice(1), {
    // Hides the long output of package managers, but not their errors.
    stdio: ['ignore', 'ignore', errors],
    env: {
      ...process.env,
      PATH: programFolders().join(delimiter),
      DEBIAN_FRONTEND: 'noninteractive',
    },
  }).status === 0;

function getCommandPrefix({ isUsers }) {
  if (isUsers || process.getuid?.() === 0) return [];
  return run(['sudo', '-n', 'true'], 'ignore') ? ['sudo', '-n'] : null;
}

const joinTitles = (programs) => programs.map(({ title }) => title).join(', ');

/**
 * Installs programs if this is possible without a password. If a required program is still missing afterwards, throws
 * an error with the command that installs it.
 */
export function installPrograms(programs, options) {
  const manager = MANAGERS.find(({ program }) => isInPath(program));
  const packages = programs.flatMap((program) => program.packages[manager?.name] ?? []);
  const prefix = packages.length > 0 ? getCommandPrefix(manager) : null;
  if (prefix) {
    console.log(`Installing ${packages.join(', ')} with ${manager.program}.`);
    if (manager.prepare) run([...prefix, ...manager.prepare]);
    run([...prefix, ...manager.install, ...packages]);
  }

  const stillMissing = findMissingPrograms(options);
  const required = stillMissing.filter(({ isOptional }) => !isOptional);
  if (required.length > 0) throw new Error(howToInstall(required, manager));
  if (stillMissing.length === 0) return;
  console.log(
    options.withTests
      ? `Tests that need these missing programs are skipped: ${joinTitles(stillMissing)}.`
      : howToInstall(stillMissing, manager).replaceAll('\n', ' '),
  );
}

/** Returns instructions for installing the missing programs. */
function howToInstall(programs, manager) {
  const hasPackage = ({ packages }) => Boolean(manager && packages[manager.name]);
  const withPackage = programs.filter(hasPackage);
  const withoutPackage = programs.filter((program) => !hasPackage(program));
  const lines = [`Missing: ${joinTitles(programs)}.`];
  if (withPackage.length > 0) {
    const command = [
      // Some package managers, such as Homebrew, belong to the user and need no `sudo`.
      ...(manager.isUsers ? [] : ['sudo']),
      // Leaves out the option `-q` or `-qq`, so that the user sees the progress.
      ...manager.install.filter((word) => !word.startsWith('-q')),
      ...withPackage.flatMap(({ packages }) => packages[manager.name]),
    ];
    lines.push(`Install with: ${command.join(' ')}`);
  }
  if (!manager && process.platform === 'darwin') {
    lines.push('Install Homebrew (https://brew.sh) to get the missing programs, then try again.');
  } else if (withoutPackage.length > 0) {
    lines.push(
      `Install ${joinTitles(withoutPackage)} manually, and make sure that it is in your PATH.`,
    );
  }
  const setting = programs.find((program) => program.setting)?.setting;
  if (setting) lines.push(`If you have a browser in another folder, set ${setting} to its path.`);
  return lines.join('\n');
}
