/**
 * `npm run bench:publish`: measures how much time the cloud service adds to a deployment, and to a request to the
 * deployed app.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { Agent, request } from 'node:http';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { makeFiles, measureTime, median, runPlainGit } from './large-project';

const ROUNDS = 7;
const FILES = 500;
const REQUESTS = 2000;

/** A server that takes half a millisecond to render its page, as the server of a new project does. */
const SERVER = `const { createElement: make } = require('${resolve('node_modules/react')}');
const { renderToString } = require('${resolve('node_modules/react-dom')}/server');
const row = (number) => make('li', { key: number }, make('a', { href: '/' + number }, 'Page'));
require('node:http').createServer((request, response) => {
  response.setHeader('Content-Type', 'text/html');
  const list = make('ul', { id: process.env.PORT }, Array.from({ length: 1000 }, (_, n) => row(n)));
  response.end(renderToString(list));
}).listen(process.env.PORT, '127.0.0.1');`;
/** A build that takes as long as that of a small app. */
const BUILD = `const { createHash } = require('node:crypto');
for (let end = Date.now() + 1000; Date.now() < end; ) createHash('sha256').update('page').digest();`;

const agent = new Agent({ keepAlive: true, maxSockets: 1 });

function get(port: number, host: string): Promise<string> {
  return new Promise((done, reject) => {
    const options = { host: '127.0.0.1', port, agent, headers: { Host: host } };
    request(options, (answer) => done(text(answer)))
      .once('error', reject)
      .end();
  });
}

async function untilAnswered(port: number): Promise<void> {
  for (;;) {
    const answer = await get(port, 'localhost').catch(() => null);
    if (answer !== null) return;
    await wait(10);
  }
}

const run = async (command: string, cwd: string) => {
  const [code] = await once(spawn('sh', ['-c', command], { cwd, stdio: 'ignore' }), 'exit');
  if (code !== 0) throw new Error(`${command} ended with code ${code}.`);
};

async function makeApp(folder: string): Promise<void> {
  await mkdir(folder);
  await makeFiles(join(folder, 'pages'), FILES);
  const scripts = { build: 'node build.js', start: 'node server.js' };
  await writeFile(join(folder, 'package.json'), JSON.stringify({ scripts }));
  await writeFile(join(folder, 'server.js'), SERVER);
  await writeFile(join(folder, 'build.js'), BUILD);
  await runPlainGit(folder, 'init', '-q', '-b', 'main');
}

async function commit(folder: string, round: number): Promise<string> {
  await writeFile(join(folder, 'pages/round.txt'), `${round}`);
  await runPlainGit(folder, 'add', '-A');
  await runPlainGit(folder, '-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qm', 'Page');
  return (await text(spawn('git', ['rev-parse', 'HEAD'], { cwd: folder }).stdout)).trim();
}

/**
 * Deploys the app without the cloud service, to compare the duration with that of a deployment by the cloud service.
 * Returns the process of the app's server.
 */
async function publishPlainly(source: string, folder: string, port: number): Promise<ChildProcess> {
  await mkdir(folder);
  await run(
    `git init -q && git fetch -q --depth=1 ${source} HEAD && git checkout -q FETCH_HEAD`,
    folder,
  );
  await run('npm run build', folder);
  const env = { ...process.env, NODE_ENV: 'production', PORT: String(port) };
  const server = spawn('node', ['server.js'], { cwd: folder, env });
  await untilAnswered(port);
  return server;
}

interface Run {
  id: string;
  status: string;
  error: string | null;
  cloud_run_uri: string;
}

async function main(): Promise<void> {
  const home = await mkdtemp(join(tmpdir(), 'publish-bench-'));
  const options = ['--data', join(home, 'cloud'), '--mode', 'test'];
  const cloud = spawn(process.execPath, ['dist/release/local/cloud.js', ...options], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  try {
    const [line] = await once(createInterface(cloud.stdout), 'line');
    const { address } = JSON.parse(line);
    let token = '';
    const ask = async <Answer>(method: string, path: string, body?: object): Promise<Answer> => {
      const headers = { Authorization: `Bearer ${token}` };
      const response = await fetch(address + path, {
        method,
        headers,
        body: body && JSON.stringify(body),
      });
      if (!response.ok) throw new Error(`${path}: ${await response.text()}`);
      return (await response.json()) as Answer;
    };
    const signedIn = await ask<{ access_token: string }>('POST', '/auth/dev-login', {
      profile: 'host',
    });
    token = signedIn.access_token;

    const app = join(home, 'app');
    await makeApp(app);
    const { id } = await ask<{ id: string }>('POST', '/projects', {
      name: 'Bench',
      source_provider: 'github',
      checkout: {
        device_id: 'desk',
        local_path: app,
        realpath_key: app,
        checkout_kind: 'primary',
        git_remote_fingerprint: 'r',
        git_root_fingerprint: 'r',
      },
    });
    const publish = async (sha: string): Promise<Run> => {
      const asked = { project_id: id, expected_sha: sha, branch: 'main' };
      const { id: runId } = await ask<Run>('POST', '/deployments', asked);
      for (;;) {
        const { runs } = await ask<{ runs: Run[] }>('GET', `/deployments?project_id=${id}`);
        const found = runs.find((run) => run.id === runId);
        if (found?.status === 'live') return found;
        if (found?.status === 'failed') throw new Error(String(found.error));
        await wait(10);
      }
    };

    const [bare, whole]: [number[], number[]] = [[], []];
    let live: Run | undefined;
    for (let round = 0; round < ROUNDS; round += 1) {
      const sha = await commit(app, round);
      whole.push(
        await measureTime(async () => {
          live = await publish(sha);
        }),
      );
      let server: ChildProcess | undefined;
      bare.push(
        await measureTime(async () => {
          server = await publishPlainly(app, join(home, `plain-${round}`), 20_400 + round);
        }),
      );
      server?.kill();
    }
    const { host, port } = new URL(String(live?.cloud_run_uri));
    const own = Number(/id="(\d+)"/.exec(await get(Number(port), host))?.[1]);
    const ratios: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      const visit = (to: number) =>
        measureTime(async () => {
          for (let count = 0; count < REQUESTS; count += 1) await get(to, host);
        });
      ratios.push((await visit(Number(port))) / (await visit(own)));
    }
    process.stdout.write(`publish-ratio\t${(median(whole) / median(bare)).toFixed(2)}\tx\n`);
    process.stdout.write(`site-request-ratio\t${median(ratios).toFixed(2)}\tx\n`);
  } finally {
    agent.destroy();
    cloud.kill();
    await once(cloud, 'exit');
    await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 1000 });
  }
}

await main();
