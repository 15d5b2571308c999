/*
 * Feeds small projects, given as file names with source text, to the two search functions. The
 * first table holds servers that a page depends on, and the second holds similar code that must
 * not count as one. The last test adds serverless functions, PHP scripts and copies of a server in
 * other folders, to fix which candidate wins.
 */
import { expect, it } from 'vitest';
import { findApplicationServer, findServerOrServerlessFunction } from './find-server';
import { createProjectFiles } from './project-files-fixture';

/**
 * Wraps the given routes in an otherwise identical Express app, so that cases built with it differ
 * only in their routes and file names.
 */
const express = (code: string) => `const app = require('express')();\n${code}\napp.listen(3000);`;
const FLASK = "app = Flask(__name__)\n@app.route('/api/guests')\ndef guests(): ...";

// Each server here does something that static files can't, such as answering an API path,
// accepting a POST request, rendering on the server or holding a socket connection.
it.each([
  ['index.js', express("app.get('/api/guests', list);")],
  ['index.js', express("app.use('/api', guests);")],
  [
    'index.mjs',
    "import { createServer } from 'node:http';\ncreateServer((q) => q.url === '/add').listen(80)",
  ],
  [
    'index.js',
    "import { Server } from 'socket.io';\nnew Server(http).on('connection', greet); http.listen(80)",
  ],
  [
    'index.js',
    "import { WebSocketServer } from 'ws';\nnew WebSocketServer({ port: 8080 }).on('connection', greet)",
  ],
  [
    'index.js',
    "const server = require('@hapi/hapi').server({ port: 80 });\nserver.route({ method: 'GET', path: '/guests' })",
  ],
  [
    'server.ts',
    "import express, { type Request } from 'express';\nconst app = express();\napp.get<{ id: string }>('/guests/:id', show);\napp.listen(80)",
  ],
  [
    'server.js',
    "import express from 'express';\nconst app = express();\napp.use('*all', async () => (await vite.ssrLoadModule('/src/entry.js')).render());\napp.listen(80)",
  ],
  ['main.py', FLASK],
  ['main.py', 'from fastapi import FastAPI\napi = FastAPI()\n@api.post("/guests")\ndef add(): ...'],
  [
    'server.py',
    'from http.server import HTTPServer\nclass Guests:\n  def do_POST(self): ...\nHTTPServer(("", 80), Guests).serve_forever()',
  ],
  [
    'server.py',
    'import tornado.web\ntornado.web.Application([(r"/", Page), (r"/ws", Board)]).listen(80)',
  ],
  ['app.rb', "require 'sinatra'\nget('/guests') { list }"],
  [
    'main.go',
    'import "net/http"\nhttp.HandleFunc("/guests", list)\nhttp.ListenAndServe(":80", nil)',
  ],
  ['index.ts', "Bun.serve({ routes: { '/': page }, fetch: (q) => q.url === '/guests' })"],
])('a server that the page needs is found in %s: %s', async (name, code) => {
  // Compares only the file, so these cases don't check which language is reported.
  expect(
    await findApplicationServer(createProjectFiles({ 'index.html': '', [name]: code })),
  ).toMatchObject({
    file: name,
  });
});

// These cases come close to a match: an Express app that only delivers a page and assets, browser
// code that calls an API, a build tool's configuration, a plain file server, and a bot that
// imports a web library without serving anything.
it.each([
  [
    'server.js',
    express("app.use('/css', app.static('css')); app.get('/', show); app.get('/a.js', a)"),
  ],
  ['app.js', "fetch('/api/guests'); socket.on('connection', greet); media.listen()"],
  ['vite.config.js', express("app.get('/api/guests', list);")],
  [
    'serve.py',
    'from http.server import *\nHTTPServer(("", 80), SimpleHTTPRequestHandler).serve_forever()',
  ],
  ['bot.py', 'import aiohttp\nbot.run(TOKEN)'],
])('%s is ignored, because the page works without it: %s', async (name, code) => {
  expect(
    await findApplicationServer(createProjectFiles({ 'index.html': '', [name]: code })),
  ).toBeNull();
});

it('findServerOrServerlessFunction prefers a server to serverless functions and PHP scripts', async () => {
  const api = express("app.get('/api/guests', list);");
  const pages = { 'index.html': '', 'forms/contact.php': '', 'tests/mock.js': api };
  // The callback returns true for paths in `dist/`, which marks them as files to pass over.
  const find = (others: Record<string, string>) =>
    findServerOrServerlessFunction(createProjectFiles({ ...pages, ...others }), async (path) =>
      path.startsWith('dist/'),
    );
  // Both `tests/mock.js` and `dist/examples.js` contain the same server code that is accepted in
  // `backend/server.js` below. Their location alone rules them out, which leaves the PHP script.
  expect(await find({ 'dist/examples.js': api })).toEqual({
    file: 'forms/contact.php',
    language: 'php',
  });
  const handler = 'export default async function handler(req, res) { res.json([]) }';
  // `click.js` also exports a `handler`, but must not be taken for a serverless function.
  const others = {
    'api/guests.js': handler,
    'forms/contact.php': '',
    'click.js': 'export const handler = async () => (await fetch("/")).json()',
  };
  expect(await findServerOrServerlessFunction(createProjectFiles(others))).toEqual({
    file: 'api/guests.js',
    language: 'function',
  });
  // With two real servers, the one in `backend` wins over the more deeply nested one, although it
  // is listed later.
  expect(await find({ 'apps/api/src/main.py': FLASK, 'backend/server.js': api })).toEqual({
    file: 'backend/server.js',
    language: 'node',
  });
});
