import { expect, it } from 'vitest';
import { filesOf } from '../../../base/node/project/project-files-fixture';
import { unstartedServer } from './unstarted-server';

it('tells of a server beside mere pages, which nobody starts', async () => {
  const files = filesOf({
    'api.js': "require('express')().get('/api/goods', list).listen(3001)",
  });
  expect(await unstartedServer({ isMerePages: true }, files)).toContain('"start": "node api.js"');
  expect(await unstartedServer({}, files)).toBeNull();
});
