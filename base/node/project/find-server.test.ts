import { expect, it } from 'vitest';
import { findServer } from './find-server';
import { filesOf } from './project-files-fixture';

const express = (code: string) => `const app = require('express')();\n${code}\napp.listen(3000);`;

it.each([
  [express("app.get('/api/guests', list);")],
  [express("app.use('/api', guests);")],
  ["import { createServer } from 'node:http';\ncreateServer((q) => q.url === '/add').listen(80)"],
  [
    "import { Server } from 'socket.io';\nnew Server(http).on('connection', greet); http.listen(80)",
  ],
  [
    "import { WebSocketServer } from 'ws';\nnew WebSocketServer({ port: 8080 }).on('connection', greet)",
  ],
  [
    "const server = require('@hapi/hapi').server({ port: 80 });\nserver.route({ method: 'GET', path: '/guests' })",
  ],
])('a page needs the server beside it: %s', async (code) => {
  expect(await findServer(filesOf({ 'index.html': '', 'index.js': code }))).toBe('index.js');
});

it.each([
  // It only shows the page while that is developed.
  [
    'server.js',
    express("app.use('/css', app.static('css')); app.get('/', show); app.get('/a.js', a)"),
  ],
  ['app.js', "fetch('/api/guests'); socket.on('connection', greet); media.listen()"],
  ['vite.config.js', express("app.get('/api/guests', list);")],
])('a page can do without %s: %s', async (name, code) => {
  expect(await findServer(filesOf({ 'index.html': '', [name]: code }))).toBeNull();
});
