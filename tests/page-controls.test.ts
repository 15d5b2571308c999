/*
 * Tests the tools with which agents use web pages, by calling them by name in a browser program.
 * The small pages each imitate one difficulty, such as moving buttons or rows that are drawn
 * again, and write what was clicked into the paragraph `heard`. A typical test takes a snapshot,
 * changes the page, and then uses locators from the old snapshot. It checks the tool's answer and
 * also `heard`, because a click on the wrong element can look like a success. One site and one
 * browser serve all tests, and `open` loads a page afresh.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { BROWSER_ANNOTATION_GUEST_CHANNELS } from '../app/features/browser-workspace/contract/annotations';
import { startBrowserProgram } from './browser-fixture';
import { eventually } from './eventually';
import { type Site, serveSite } from './guest-fixture';

/** The part of each test page that lists the elements that were clicked or changed, in this order. */
const TELL = `<p id="heard"></p><script>
  const tell = (text) => { heard.textContent += text + ' ' };
  addEventListener('change', ({ target }) => tell(target.name + '=' + (target.checked ?? target.value)));
</script>`;

/**
 * `TELL` stands before the content, so that `tell` exists when the content's own scripts run. The
 * scripts reach elements through global variables named after their IDs, such as `heard`, so an ID
 * must not clash with a variable of the script.
 */
const page = (title: string, content: string) =>
  `<!doctype html><title>${title}</title>${TELL}${content}`;

/**
 * The panel moves 400 px in 900 ms, so it passes the height of a 30 px row in about 68 ms, and a
 * position measured during the slide is soon wrong. `trap` comes later in the document than `busy`
 * and therefore lies on top of it when both are at 300 px. This is so for one of every three ticks
 * of 60 ms, unless `busy` is being pressed.
 */
const SLIDING = page(
  'Sliding',
  `<style>
    #panel { position: absolute; top: 60px; left: 300px; translate: 0 -400px; transition: translate 900ms linear }
    #panel.open { translate: 0 }
    button { display: block; width: 200px; height: 30px }
  </style>
  <button onclick="panel.classList.toggle('open')">Open</button>
  <div id="panel">${['A', 'B', 'C', 'D']
    .map((row) => `<button onclick="tell('${row}')">Row ${row}</button>`)
    .join('')}</div>
  <button id="busy" style="position: absolute; top: 300px" onclick="tell('busy')">Busy</button>
  <button id="trap" style="position: absolute; top: 500px" onclick="tell('trap')">Trap</button>
  <script>
    let time = 0;
    setInterval(() => {
      if (!busy.matches(':active')) trap.style.top = ++time % 3 === 0 ? '300px' : '500px';
    }, 60);
  </script>`,
);

/**
 * This button never comes to rest, so waiting for it to stand still would not end. It moves by at
 * most 9 px and is 30 px high: a click aimed at its middle, 15 px from the edge, still hits it.
 */
const RESTLESS = page(
  'Restless',
  `<style>@keyframes bounce { 50% { translate: 0 9px } }</style>
  <button onclick="tell('restless')" style="height: 30px; animation: bounce 1s infinite">Buy</button>`,
);

/** A button that moves down while the mouse button is pressed on it. The page is busy until it can draw the next frame. */
const SHIFTED = page(
  'Shifted',
  `<div id="message"></div><button onclick="tell('bought')">Buy</button><script>
    document.querySelector('button').onmousedown = () => {
      requestAnimationFrame(() => { message.style.height = '80px' });
      for (const end = performance.now() + 50; performance.now() < end; );
    };
  </script>`,
);

/**
 * In an inline handler, `remove()` is the method of the button itself. Once “Accept cookies” is
 * gone, every later button moves up by one, and the index that belonged to B now belongs to C.
 */
const ROWS = page(
  'Rows',
  `<button onclick="remove()">Accept cookies</button>${['A', 'B', 'C']
    .map((row) => `<p>${row} <button onclick="tell('${row}')">Delete</button></p>`)
    .join('')}`,
);

/**
 * `way` decides what happens to the rows after a click. “anew”, “sorted” and “loaded” create new
 * elements, “moved elements” keeps one element for each name, and the other two fill the existing
 * rows by position, so that a deleted person's button passes to the next one. “sorted” also
 * reverses the order. “loaded” and “routed” keep the people and the heard text in `history.state`
 * and reload the page, “routed” under another address. “anew” draws again every second and also in
 * the frame after a mouse press, between press and release.
 */
const people = (
  way: 'same elements' | 'moved elements' | 'anew' | 'sorted' | 'loaded' | 'routed',
) =>
  page(
    'People',
    `<style>li { display: flex; gap: 9px }</style><p id="news"></p><ul></ul><script>
    const list = document.querySelector('ul');
    const { past = '', left = 'Ann Smith,Ann Jones,Bob Hill,Cid Hill,Dora Fox,Eve Fox' } = history.state ?? {};
    heard.textContent = past;
    let people = left.split(',');
    const rows = new Map();
    const row = (name) => '<b>' + name + '</b><i>' + (name.length % 2 ? 'invited' : 'member') + '</i>' +
      ['Open', 'Rename', 'Delete'].map((word) => '<button>' + word + '</button>').join('');
    const draw = () => {
      if (way === 'anew' || way === 'sorted' || way === 'loaded') {
        list.innerHTML = people.map((name) => '<li>' + row(name) + '</li>').join('');
      } else if (way === 'moved elements') {
        const items = people.map((name) => rows.get(name) ?? document.createElement('li'));
        people.forEach((name, at) => { if (!rows.has(name)) items[at].innerHTML = row(name); rows.set(name, items[at]) });
        list.replaceChildren(...items);
      } else {
        while (list.children.length > people.length) list.lastChild.remove();
        people.forEach((name, at) => {
          const item = list.children[at] ?? list.appendChild(document.createElement('li'));
          if (!item.firstChild) item.innerHTML = row(name);
          const [title, state] = item.children;
          title.textContent = name;
          state.textContent = name.length % 2 ? 'invited' : 'member';
        });
      }
    };
    const way = '${way}';
    list.addEventListener('click', ({ target }) => {
      if (target.localName !== 'button') return;
      const name = target.parentNode.firstChild.textContent;
      tell(target.textContent + ' ' + name + ',');
      news.textContent = name + ' it was.';
      if (target.textContent === 'Delete') people = people.filter((each) => each !== name);
      if (way === 'sorted') people.reverse();
      draw();
      if (way !== 'loaded' && way !== 'routed') return;
      const address = way === 'routed' ? '/routed/left' : '';
      history.replaceState({ past: heard.textContent, left: people.join() }, '', address);
      location.reload();
    });
    draw();
    if (way === 'anew') {
      setInterval(draw, 1000);
      list.addEventListener('mousedown', () => requestAnimationFrame(draw));
    }
  </script>`,
  );

/**
 * Names and buttons of a team are siblings without an element around each pair. `change` removes
 * the first name, button and line break, which is Ann of Team One, changes “No changes” to “Not
 * saved”, and moves Team One to the end. Afterwards Team Two comes first with both names, while
 * Team One has only Bob left.
 */
const LOOSE = page(
  'Loose',
  `${['One', 'Two']
    .map(
      (team) =>
        `<section><h2>Team ${team}</h2>${['Ann', 'Bob']
          .map(
            (name) =>
              `<b>${name}</b> <button onclick="tell('${team} ${name}')">Delete</button><br>`,
          )
          .join('')}</section>`,
    )
    .join('')}
  <div><label>Mail <input></label><i>No changes</i><button onclick="tell('mail')">Save</button></div>
  <div><label>Phone <input></label><button onclick="tell('phone')">Save</button></div>
  <script>
    const change = () => {
      document.querySelector('i').textContent = 'Not saved';
      for (const part of ['b', 'button', 'br']) document.querySelector(part).remove();
      document.body.append(document.querySelector('section'));
    };
  </script>`,
);

/** Two text boxes that only differ in their headings, and a list with two checkboxes in each row. */
const ALIKE = page(
  'Alike',
  `<style>i { display: block }</style>${['Letter', 'Note']
    .map(
      (name) =>
        `<h3>${name}</h3><div><button>Bold</button>
        <div role="textbox" tabindex="0" onclick="tell('${name}')"><br></div></div>`,
    )
    .join('')}
  <div role="textbox" tabindex="0"><br></div>
  <ul></ul>
  <script>
    const list = document.querySelector('ul');
    const boxes = '<i><input type="checkbox" value="paid"></i><i><input type="checkbox" value="sent"></i>';
    const draw = (names) => {
      list.innerHTML = names.map((name) => '<li><b>' + name + '</b>' + boxes + '</li>').join('');
    };
    list.addEventListener('change', (event) => {
      event.stopPropagation();
      tell(event.target.closest('li').textContent + ' ' + event.target.value);
    });
    draw(['Ann', 'Bob', 'Cid']);
  </script>`,
);

/**
 * The days are numbered by `7 * week + day`, and numbers from 32 are dropped, so the fifth row
 * ends with 31. Both fields are transparent, but they differ: the first can be clicked because its
 * label lets the mouse through, whereas “Find” and “Copy” are in a block that takes no mouse
 * events at all.
 */
const CALENDAR = page(
  'Calendar',
  `<style>.clear { opacity: 0 } [role=row] { display: flex } [role=gridcell] { width: 30px }</style>
  <div style="position: relative"><b style="position: absolute; pointer-events: none">Guest</b>
    <p class="clear"><input aria-label="Guest"></p></div>
  <div class="clear" style="pointer-events: none"><input aria-label="Find"><button>Copy</button></div>
  <div role="table"><div role="rowgroup"><div role="row">${[
    'Su',
    'Mo',
    'Tu',
    'We',
    'Th',
    'Fr',
    'Sa',
  ]
    .map((day) => `<div role="columnheader"><i>${day}</i></div>`)
    .join('')}</div></div><div role="rowgroup">${[0, 1, 2, 3, 4]
    .map((week) => {
      const days = [1, 2, 3, 4, 5, 6, 7].map((day) => 7 * week + day).filter((day) => day < 32);
      const cells = days.map(
        (day) => `<div role="gridcell" tabindex="-1" onclick="tell(${day})"
          aria-label="Choose ${new Date(2030, 8, day).toLocaleDateString('en', { weekday: 'long' })}, May ${day}">${day}</div>`,
      );
      return `<div role="row">${cells.join('')}</div>`;
    })
    .join('')}</div></div>`,
);

/** A list that adds rows whenever its end is near. */
const endless = (scrolls: 'the page' | 'the list') =>
  page(
    'Endless',
    `<style>li { height: 80px } .box { height: 500px; overflow: auto }</style>
  <ul role="list" class="${scrolls === 'the list' ? 'box' : ''}"></ul><script>
    const list = document.querySelector('ul');
    const more = () => {
      for (let row = list.children.length + 1, last = row + 9; row <= last; row++) {
        list.insertAdjacentHTML('beforeend', '<li><b>Room ' + row + '</b> ' + ['Open', 'Share'].map((word) =>
          '<button onclick="tell(this.textContent + ' + row + ')">' + word + '</button>').join('') + '</li>');
      }
    };
    more();
    addEventListener('scroll', () => {
      if (list.lastChild.getBoundingClientRect().top < innerHeight) more();
    }, true);
  </script>`,
  );

/** A page with buttons whose text changes when they are clicked, to test that agents can still find them. */
const RENAMED = page(
  'Renamed',
  `<button aria-expanded="false" onclick="tell(textContent); textContent = 'Less'">More</button>
  <button onclick="tell(textContent); textContent = 'Order'">Next</button>
  <button value="toggle" onclick="tell(textContent); textContent = 'Unfollow'">Follow</button>
  <button onclick="tell('gone'); textContent = 'Delete order 1002'">Delete order 1001</button>
  <ul>${['Chair', 'Table'].map((name) => `<li>${name} <button>Add</button></li>`).join('')}</ul>
  <p id="pages"><button>1</button><button>2</button></p>
  <script>
    const show = (page) => {
      for (const { textContent: number } of pages.children) {
        const button = pages.children[number - 1];
        button.ariaLabel = (number === page ? 'Page ' : 'Go to page ') + number;
        button.ariaCurrent = number === page ? 'page' : null;
        button.onclick = () => { tell(number); show(number) };
      }
    };
    show('1');
    for (const item of document.querySelectorAll('li')) {
      const [name] = item.textContent.split(' ');
      item.lastChild.onclick = ({ target }) => { tell(target.textContent + name); target.textContent = 'Drop' };
    }
  </script>`,
);

/**
 * A field's `change` event comes when it loses the focus, so “Send” is still disabled when a tool
 * starts to click it and becomes enabled on the way. `stopPropagation` keeps the change itself out
 * of `heard`. “Pay” stays disabled.
 */
const CHECKED = page(
  'Checked',
  `<input name="mail" onchange="event.stopPropagation(); send.disabled = !value.includes('@')">
  <button id="send" disabled onclick="tell('sent')">Send</button><button id="pay" disabled>Pay</button>`,
);

/**
 * The three layers come last in the document, after 30 table rows, and are hidden until a test
 * shows them. Document order would put them at the end of a snapshot, so listing them first
 * requires knowing what is drawn on top.
 */
const COVERED = page(
  'Covered',
  `<style>
    .over { position: absolute; top: 60px; left: 60px; width: 300px; background: white }
    button { display: block; height: 30px }
  </style>
  <ul role="menu"><li role="menuitem">Start</li></ul>
  <table>${'<tr role="row" tabindex="0"><td role="gridcell">Ann</td><td role="gridcell"><button>Edit</button></td></tr>'.repeat(30)}</table>
  <ul class="over" hidden><li><button>Copy</button><li><button>Move</button></ul>
  <div id="wide" class="over" style="left: 0; width: 100%" hidden><button>Bern</button><button>Rome</button></div>
  <div role="dialog" class="over" style="top: 130px" hidden><input placeholder="New name"><button>Rename</button></div>`,
);

/** A page with form fields as in many UI libraries: the native input is transparent, covered or hidden. */
const DRAWN = page(
  'Drawn',
  `<style>
    .box { position: relative; display: inline-flex; width: 42px; height: 42px; background: silver }
    .box input { position: absolute; inset: 0; width: 100%; height: 100%; margin: 0; opacity: 0 }
    .toggle { position: absolute; clip: rect(0, 0, 0, 0); pointer-events: none }
    .list { position: relative; display: inline-block; width: 200px; height: 32px }
    .list input { position: absolute; inset: 0; width: 100%; opacity: 0 }
    .list span { position: relative; display: block; height: 32px; background: silver }
  </style>
  <label><span class="box"><input type="checkbox" name="terms"></span>Accept</label>
  <input type="checkbox" class="toggle" id="loud" name="loud"><label for="loud">Loud</label>
  <input type="checkbox" id="news" name="news" style="display: none">
  <label for="news"><a href="#more">Read more</a><br>of our news, which you get by mail</label>
  <label for="town">Town</label>
  <div class="list" onmousedown="tell('list opened')"><input id="town" role="combobox"><span>Bern</span></div>
  <label for="size">Size</label>
  <div class="list" onmousedown="tell('sizes opened')">
    <input type="hidden"><input id="size" role="combobox" style="left: -999px; width: 1px"><span>M</span>
  </div>
  <input type="text" name="own" aria-hidden="true" style="opacity: 0">`,
);

/**
 * The same 42 cells are filled again for each month. Months count from 0, so 11 is December 2026,
 * which starts on a Tuesday: two cells come before it, and the 15 stands in the cell with index
 * 16. In January 2027 five cells come before the first day, and this cell shows 12.
 */
const ELEMENT_PLUS = page(
  'Date picker of Element Plus',
  `<div><span id="heading"></span><button aria-label="Next Month" onclick="show(++month)">›</button></div>
  <table role="grid" aria-label="Use the arrow keys and enter to select the day of the month"><tbody>
    <tr>${'<th>Day</th>'.repeat(7)}</tr>
    ${`<tr>${'<td tabindex="-1" aria-selected="false"><span></span></td>'.repeat(7)}</tr>`.repeat(6)}
  </tbody></table>
  <script>
    let month = 11;
    const cells = document.querySelectorAll('td');
    const show = () => {
      const before = new Date(2026, month, 1).getDay();
      heading.textContent = new Date(2026, month, 1).toLocaleDateString('en', { year: 'numeric', month: 'long' });
      for (const [index, cell] of cells.entries()) {
        const date = new Date(2026, month, index + 1 - before);
        cell.firstChild.textContent = date.getDate();
        cell.onclick = () => tell(date.toLocaleDateString('en'));
      }
    };
    show();
  </script>`,
);

/**
 * Nothing on this page tells the month. February has 28 cells, and March has 35, of which the last
 * four are 1 to 4 again because of the remainder by 31. The 15 is in the same place in both
 * months, so only the additional row shows that the month has changed.
 */
const BIG_CALENDAR = page(
  'Month of React Big Calendar',
  `<button onclick="show('March', 35)">Next</button><div id="month" role="table" aria-label="Month View"></div><script>
    const show = (name, days) => {
      month.innerHTML = [0, 7, 14, 21, 28].filter((before) => before < days).map((before) => '<div role="row">' +
        [1, 2, 3, 4, 5, 6, 7].map((day) => '<div role="cell"><button onclick="tell(\\'' + name + '\\')">' +
          ((before + day - 1) % 31 + 1) + '</button></div>').join('') + '</div>').join('');
    };
    show('February', 28);
  </script>`,
);

/**
 * Shared by the calendars below, for their headings or just for the seven positions of a week.
 */
const WEEK = ['Su', 'Mo', 'Tu', 'We', 'Th', 'Fr', 'Sa'];
/**
 * A table for March 2027, which starts on a Monday: the first cell would be day 0 and stays blank,
 * and the last row ends with 31. The previous and next links have no `href` or role.
 */
const MARCH = `<div><a><span>Prev</span></a><a><span>Next</span></a>
    <div><span>March</span>&nbsp;<span>2027</span></div></div>
  <table><thead><tr>${WEEK.map((day) => `<th><span>${day}</span></th>`).join('')}</tr></thead>
  <tbody>${[0, 1, 2, 3, 4]
    .map((week) => {
      const days = WEEK.map((_, index) => 7 * week + index).filter((day) => day < 32);
      const cells = days.map(
        (day) => `<td>${day > 0 ? `<a href="#" aria-current="false">${day}</a>` : '&nbsp;'}</td>`,
      );
      return `<tr>${cells.join('')}</tr>`;
    })
    .join('')}</tbody></table>`;

/**
 * Both pickers contain the same markup, so a day in one looks exactly like that day in the other.
 * A click in either hides the popup, and the logged ID tells which of them was hit.
 */
const JQUERY_UI = page(
  'Date pickers of jQuery UI',
  `<div id="inline"><div>${MARCH}</div></div>
  <div id="popup" style="position: absolute; top: 0; left: 300px">${MARCH}</div>
  <script>
    for (const picker of [inline, popup]) {
      picker.onclick = ({ target }) => {
        tell(picker.id + ' ' + target.textContent);
        popup.style.display = 'none';
      };
    }
  </script>`,
);

/**
 * Puts the header and the days into separate blocks, so that a button in the header shares no row
 * or table with the days of its month.
 */
const calendarBelow = (header: string) =>
  `<article><div>${header}</div><div><table><tr>${WEEK.map((_, day) => `<td>${day + 1}</td>`).join('')}</tr></table></div></article>`;

/**
 * Shows two months side by side, at first December and January, since month 12 of 2026 rolls over
 * to January 2027. The styles hide the inner arrows: only the left calendar can go back, and only
 * the right one can go forward. `turn(0)` fills in the names without logging, and other calls log
 * the new month on the left.
 */
const RANGE_PICKER = page(
  'Range picker of Ant Design',
  `<style>article:first-child .next, article + article .previous { visibility: hidden }</style>
  <section>${['left', 'right']
    .map((side) =>
      calendarBelow(`<button class="previous" aria-label="Previous month" onclick="turn(-1)"></button>
        <button class="month" aria-label="Choose a month" onclick="tell('${side}')"></button>
        <button class="next" aria-label="Next month" onclick="turn(1)"></button>`),
    )
    .join('')}</section>
  <script>
    let month = 11;
    const turn = (by) => {
      month += by;
      for (const [index, button] of document.querySelectorAll('.month').entries()) {
        button.textContent = new Date(2026, month + index, 1).toLocaleDateString('en', { month: 'long' });
      }
      if (by) tell(document.querySelector('.month').textContent);
    };
    turn(0);
  </script>`,
);

/**
 * Each of the two calendars belongs to one of the first two people. When Ann is removed, the
 * calendars and their buttons stay, and the names move up: the button that removed Ann would now
 * remove Bob.
 */
const AVAILABILITY = page(
  'Availability',
  `<section>${calendarBelow('<b></b><button aria-label="Remove" onclick="remove(this)">×</button>').repeat(2)}</section>
  <script>
    const people = ['Ann', 'Bob', 'Cid'];
    const names = document.querySelectorAll('b');
    const draw = () => names.forEach((name, index) => { name.textContent = people[index] });
    const remove = ({ previousSibling }) => {
      tell(previousSibling.textContent);
      people.splice(people.indexOf(previousSibling.textContent), 1);
      draw();
    };
    draw();
  </script>`,
);

/**
 * The options have neither a role nor a tab index, so `aria-selected` is the hint in the markup
 * that they can be chosen.
 */
const SELECT = page(
  'Select of Ant Design',
  ['Red', 'Green', 'Blue']
    .map((name) => `<div aria-selected="false" onclick="tell(textContent)">${name}</div>`)
    .join(''),
);

/**
 * A click writes 1 into a hidden element of the header. The cell's `textContent` then goes from
 * “City” to “City1” although the user sees no difference, which must not make the header look like
 * another element.
 */
const AG_GRID = page(
  'Table header of AG Grid',
  `<div role="row">${['Name', 'City']
    .map(
      (name) => `<div role="columnheader" tabindex="-1"
        onclick="tell('${name}'); lastChild.textContent = 1"><b>${name}</b><i hidden></i></div>`,
    )
    .join('')}</div>`,
);

/**
 * The names are set as values of the fields and appear neither in the text nor in the HTML. After
 * Ann is removed and Cid added there are again two rows with the same markup, and only the values
 * or the elements themselves reveal that the first one is now Bob's.
 */
const GUESTS = page(
  'Guests',
  `<div id="guests"></div><button onclick="add('Cid')">Add guest</button><script>
    const add = (name) => {
      guests.insertAdjacentHTML('beforeend', '<p><input placeholder="Name"><button>Remove</button></p>');
      guests.lastChild.firstChild.value = name;
      guests.lastChild.lastChild.onclick = ({ target }) => { tell(name); target.parentNode.remove() };
    };
    add('Ann');
    add('Bob');
  </script>`,
);

/**
 * Collects names that are easy to mix up: “Ann” and “Ann, Admin”, two months called June with 2
 * and 3 days, and a label whose date can change from 1 to 29 July while weekday, month and year
 * stay the same. Each `<i>` element is 8 characters long, so `days * 8` cuts the text after whole
 * elements. `turn` hides the old “Next” buttons without removing them and adds a new one with the
 * same text.
 */
const NAMESAKES = page(
  'Namesakes',
  `<ul></ul><div id="months"></div><div id="day"></div><div id="turns"></div><script>
    let people = ['Ann', 'Ann, Admin', 'Bob, Admin', 'Cid'];
    const draw = () => {
      document.querySelector('ul').innerHTML = people.map((person, at) => '<li>' +
        person.split(', ').map((word) => '<b>' + word + '</b>').join('') +
        '<button onclick="remove(' + at + ')">Delete</button></li>').join('');
    };
    const remove = (at) => { tell(people.splice(at, 1) + '.'); draw() };
    draw();
    months.innerHTML = [['June', 2], ['June', 3], ['July', 4]].map(([month, days]) =>
      '<p><b>' + month + '</b><button onclick="tell(previousSibling.textContent)">Choose a year</button>' +
      '<i>1</i><i>2</i><i>3</i><i>4</i>'.slice(0, days * 8) + '</p>').join('');
    const showDay = (number) => {
      day.innerHTML = '<button aria-label="Wednesday, July ' + number + ', 2026">' + number + '</button>';
    };
    showDay(1);
    const turn = () => {
      for (const button of turns.children) button.style.visibility = 'hidden';
      turns.insertAdjacentHTML('beforeend', '<button onclick="tell(textContent); turn()">Next</button>');
    };
    turn();
  </script>`,
);

/**
 * Each click draws the lists again with other content. “More” shows the next two goods but stays
 * the last item, a finished task moves from the first list to the second and back, and the first
 * sender disappears when clicked. In the calendar, a click changes the line below the table to,
 * for example, “Chosen: June 5, 2026”, while the days stay as they are.
 */
const REFILLED = page(
  'Refilled',
  `<div><h1>Desk</h1><button onclick="tell('Desk')">Add</button></div><ul></ul><div id="tasks"></div><div id="mails"></div>
  <div><b>June 2026</b><table><tr><td><button>5</button><td><button>9</button></table><i></i></div><script>
    let goods = ['Chair', 'Lamp', 'Sofa', 'Vase'];
    const done = new Set(['Cook', 'Wash']);
    const senders = ['Ann', 'Bob', 'Cid', 'Dora', 'Eve', 'Fox'];
    const draw = () => {
      document.querySelector('ul').innerHTML = goods.slice(0, 2).map((name) =>
        '<li>' + name + ' <button>Add</button></li>').join('') + '<li><button onclick="turn()">More</button></li>';
      tasks.innerHTML = [false, true].map((isDone) => '<ol>' + ['Call', 'Iron', 'Read', 'Cook', 'Wash']
        .filter((name) => done.has(name) === isDone).map((name) =>
          '<li><a href="#" onclick="finish(textContent)">' + name + '</a> this week</li>').join('') + '</ol>').join('');
      mails.innerHTML = '<ul>' + senders.slice(0, 3).map((name) =>
        '<li><a href="#" onclick="tell(textContent); senders.shift(); draw()">' + name + '</a> wrote</li>').join('') + '</ul>';
    };
    const turn = () => { tell('More'); goods = [...goods.slice(2), ...goods.slice(0, 2)]; draw() };
    const finish = (name) => { tell(name); if (!done.delete(name)) done.add(name); draw() };
    document.querySelector('table').onclick = ({ target }) => {
      tell(target.textContent);
      document.querySelector('i').textContent = 'Chosen: June ' + target.textContent + ', 2026';
    };
    draw();
  </script>`,
);

/**
 * Any click draws the list without Bob, with 9 likes instead of 8, and with the dentist on 11 May
 * instead of 4 May. A higher number of likes doesn't make it another row, but another date makes
 * it another appointment. “Ann-Lou” is there because her name begins with Ann's.
 */
const COUNTED = page(
  'Counted',
  `<ul></ul><script>
    const row = (text, button) => '<li>' + text + ' <button onclick="press(this)">' + button + '</button></li>';
    const draw = (people, likes, day) => {
      document.querySelector('ul').innerHTML =
        people.map((name) => row('<b>' + name + '</b> <i>' + likes + ' likes</i>', 'Follow')).join('') +
        row('Dentist, ' + day + ' May', 'Cancel');
    };
    const press = (button) => {
      tell(button.parentNode.firstChild.textContent);
      draw(['Ann', 'Ann-Lou'], 9, 11);
    };
    draw(['Ann', 'Bob', 'Ann-Lou'], 8, 4);
  </script>`,
);

/**
 * Groups in which it is unclear what a button belongs to. Ann appears in two sections, one of two
 * “Buy” buttons has a badge, and the “Edit” buttons stand in running text, where the name could
 * belong to the button before or after it. The table rows contain a price as well as a name.
 */
const BOARD = page(
  'Board',
  `${['Cid', 'Dora']
    .map(
      (other) =>
        `<section>${['Ann', other]
          .map((name) => `<div><b>${name}</b><button>Delete</button></div>`)
          .join('')}</section>`,
    )
    .join('')}
  ${['', 'Sale']
    .map(
      (badge) =>
        `<section><div><button>Buy</button></div><div>${badge}<button>Buy</button></div></section>`,
    )
    .join('')}
  <section>Eva <button>Edit</button> Fox <button>Edit</button></section>
  <section>Gus <button>Edit</button> Hal <button>Edit</button></section>
  <table>${['Chair<td><input><td>12.50', 'Table<td><input><td>99.90']
    .map((cells) => `<tr><td>${cells}<td><input>`)
    .join('')}</table>`,
);

/** Each click on "Like" adds one to the count in the button. */
const LIKES = page(
  'Likes',
  `<ul>${['Ann', 'Bob']
    .map(
      (name) => `<li><b>${name}</b>
        <button onclick="tell('${name}'); textContent = 'Like (' + ++value + ')'" value="3">Like (3)</button></li>`,
    )
    .join('')}</ul>`,
);

/** PrimeReact and Vuetify show the details of a table row in a row below it. Only PrimeReact sets `aria-expanded`. */
const expandableRows = (library: 'PrimeReact' | 'Vuetify') =>
  page(
    `Expandable table rows of ${library}`,
    `<table><tbody>${['Ann', 'Bob']
      .map(
        (name) => `<tr><td><button aria-label="Details of ${name}"
          onclick="toggle(this, '${name}')">›</button></td><td>${name}</td></tr>`,
      )
      .join('')}</tbody></table>
    <script>
      const toggle = (button, name) => {
        const row = button.closest('tr');
        const isOpen = row.nextSibling?.cells.length === 1;
        if ('${library}' === 'PrimeReact') button.ariaExpanded = !isOpen;
        if (isOpen) row.nextSibling.remove();
        else row.insertAdjacentHTML('afterend',
          '<tr><td colspan="2">Orders <button onclick="tell(\\'' + name + '\\')">Order</button></td></tr>');
      };
    </script>`,
  );

/**
 * The inner elements react differently from what surrounds them, so that `heard` shows which of
 * them was hit. “Like” stops its event and would otherwise also log the card, and the link in the
 * label doesn't tick the checkbox. “Choose” acts when the mouse button goes down and then removes
 * itself, so it may be gone before the button is released.
 */
const NESTED = page(
  'Nested',
  `<button id="choice" onmousedown="tell('chosen'); setTimeout(() => remove())">Choose</button>
  <a id="card" href="#card" onclick="tell('card')" style="display: block; width: 200px; padding: 20px 90px">
    <button onclick="event.stopPropagation(); event.preventDefault(); tell('like')">Like</button>
  </a>
  <label id="terms"><input type="checkbox" name="terms"> I accept <a href="#terms" onclick="tell('read')">all
    of the terms and conditions</a></label>`,
);

/**
 * Each control gets its name from another place: a value, a title, the label of a picture inside,
 * or a slot in a shadow root, where “Now:” is part of the template and “Pay” comes from the page.
 * The checkbox has no name, and the empty alert should not be listed.
 */
const NAMES = page(
  'Names',
  `<input type="submit" value="Send order"><button title="Delete row"><svg width="9" height="9"></svg></button>
  <button><span role="img" aria-label="close"><svg width="9" height="9"></svg></span></button>
  <my-button>Pay</my-button>
  <input type="checkbox" checked>
  <div role="presentation"><div role="presentation"><div role="gridcell">Ann</div></div></div>
  <div contenteditable>Notes</div><div role="alert" aria-live="polite" style="height: 9px"></div>
  <select name="size"><option value="s">Small</option><option value="m" selected>Medium</option></select>
  <script>document.querySelector('my-button').attachShadow({ mode: 'open' }).innerHTML =
    '<button>  <b>Now:</b> <slot></slot></button>';</script>`,
);

/**
 * A page with several kinds of text fields. One is a code editor that uses an `EditContext`: it draws its text itself,
 * and only accepts keyboard input.
 */
const WRITING = page(
  'Writing',
  `<input id="code" maxlength="5"><input id="phone" oninput="value = value.replace(/^(...)(...)(....)$/, '+1 ($1) $2 - $3')">
  <input id="price" oninput="value = '$' + Number(value).toLocaleString('en')">
  <div style="position: relative; height: 60px">
    <div id="editor" role="textbox" aria-label="Editor" tabindex="0"
      style="position: absolute; z-index: -1; width: 0; height: 20px"></div>
    <pre id="lines" style="height: 60px; margin: 0; background: white">let old = 1;</pre>
  </div>
  <div style="position: relative; height: 60px">
    <textarea id="indenting" style="position: absolute; z-index: -1; width: 1px; color: transparent"
      oninput="drawn.textContent = '  ' + value"></textarea>
    <pre id="drawn" style="height: 60px; margin: 0; background: white">old</pre>
  </div>
  <script>
    indenting.addEventListener('paste', (event) => {
      event.preventDefault();
      drawn.textContent = event.clipboardData.getData('text/plain');
    });
    const context = new EditContext({ text: lines.textContent });
    editor.editContext = context;
    const draw = () => { lines.textContent = context.text };
    context.addEventListener('textupdate', draw);
    editor.addEventListener('keydown', ({ key, ctrlKey, metaKey }) => {
      if (key.toLowerCase() === 'a' && (ctrlKey || metaKey)) context.updateSelection(0, context.text.length);
    });
  </script>`,
);

/** Two sections, of which one is open. Some libraries hide a closed section, and others remove its content. */
const sections = (closing: 'hides' | 'removes') =>
  page(
    'Sections',
    `<div id="billing"></div><div id="shipping"></div><script>
    const contents = [billing, shipping].map((section) => {
      section.innerHTML = '<div><h2>Address</h2><input name="' + section.id + '" placeholder="Street">' +
        '<button onclick="tell(\\'' + section.id + '\\')">Remove</button></div>';
      return section.innerHTML;
    });
    const open = (opened) => [billing, shipping].forEach((section, index) => {
      section.hidden = section !== opened;
      if ('${closing}' === 'removes') section.innerHTML = section.hidden ? '' : contents[index];
    });
    open(billing);
  </script>`,
  );

/** A shopping list. `rename` shows other products in the same rows, and `move` moves the first row to the end. */
const SHOPPING = page(
  'Shopping list',
  `<ol>${['Milk', 'Bread', 'Eggs']
    .map(
      (name) => `<li><input aria-label="Name" value="${name}"> <input aria-label="Amount">
        <i>2.50 €</i> <button onclick="tell(this.parentNode.querySelector('input').value)">Remove</button>`,
    )
    .join('')}</ol><script>
    const list = document.querySelector('ol');
    list.oninput = ({ target }) => { target.parentNode.querySelector('i').textContent = target.value + ' €'; };
    list.onchange = (event) => event.stopPropagation();
    const move = () => list.append(list.firstElementChild);
    const rename = (names) => {
      for (const [index, item] of [...list.children].entries()) item.firstChild.value = names[index];
    };
  </script>`,
);

/** Lists whose rows only differ in a field. `show` puts other values into the fields, as when the rows are reordered. */
const VOTES = page(
  'Votes',
  `${['<select><option>10<option>20</select>', '<input type="number">', '<textarea></textarea>']
    .map((field, list) => {
      const row = `<li>${field} <button onclick="tell(this.parentNode.firstChild.value)">Remove ${'ABC'[list]}</button>`;
      return `<ol>${row.repeat(2)}</ol>`;
    })
    .join('')}<script>
    const show = (values) => {
      for (const { children } of document.querySelectorAll('ol')) {
        values.forEach((value, index) => { children[index].firstChild.value = value; });
      }
    };
    show([10, 20]);
  </script>`,
);

/** Products with amounts. A click on “+” also changes the price. After a click on “Add”, the page draws the row again. */
const STEPPERS = page(
  'Order',
  `${['Add', '+']
    .map((button) =>
      ['Tea', 'Ink']
        .map(
          (name, index) => `<p>${name} <i>${5 * index}</i> <b></b> <button>${button}</button></p>`,
        )
        .join(''),
    )
    .join('')}<script>
    onclick = ({ target }) => {
      if (target.localName !== 'button') return;
      const row = target.parentNode;
      const [amount, price] = row.children;
      tell(++amount.textContent);
      if (target.textContent === 'Add') row.replaceWith(row.cloneNode(true));
      else price.textContent = 2.5 * amount.textContent + ' €';
    };
  </script>`,
);

/** Folders with folders inside. If one is removed, the page uses its elements for the next one. */
const FOLDERS = page(
  'Folders',
  `<section>${['Design', 'Build']
    .map((name) => {
      const folder = '<div><b></b> <button>Delete</button></div>';
      return `<div><b>${name}</b> <button>Delete</button><section>${folder.repeat(3)}</section></div>`;
    })
    .join('')}</section><script>
    const [, design, build] = document.querySelectorAll('section');
    const show = (group, names) => {
      while (group.children.length > names.length) group.lastChild.remove();
      names.forEach((name, index) => { group.children[index].firstChild.textContent = name; });
    };
    show(design, ['Plans', 'Colors', 'Fonts']);
    show(build, ['Server', 'Client']);
    onclick = ({ target }) => tell(target.previousElementSibling.textContent);
  </script>`,
);

/** Seats of which none has a text of its own, except for the last one. `show` uses the same rows for other seats. */
const SEATS = page(
  'Seats',
  `<table>${'<tr><td><td><td><button>Cancel</button>'.repeat(5)}</table><script>
    const show = (seats) => {
      for (const [index, { cells }] of [...document.querySelectorAll('tr')].entries()) {
        const [row = 'Free', place = ''] = seats[index] ?? [];
        cells[0].textContent = row;
        cells[1].textContent = place;
      }
    };
    const seats = [['Row 5', 'Aisle'], ['Row 5', 'Window'], ['Row 6', 'Aisle'], ['Row 6', 'Window'], ['Row 7', 'Aisle']];
    show(seats);
    onclick = ({ target }) => {
      tell(target.closest('tr').textContent);
      seats.splice(target.closest('tr').rowIndex, 1);
      show(seats);
    };
  </script>`,
);

/** The details of a customer, inside a web component. The same buttons are used for all customers. */
const DETAILS = page(
  'Customers',
  `<customer-details></customer-details><script>
    const tree = document.querySelector('customer-details').attachShadow({ mode: 'open' });
    const names = ['Ann', 'Bob', 'Cid'];
    tree.innerHTML = '<h2>Ann</h2><button>Next</button> <button>Delete</button>';
    const [heading, next, remove] = tree.children;
    next.onclick = () => { heading.textContent = names[names.indexOf(heading.textContent) + 1]; };
    remove.onclick = () => tell(heading.textContent);
  </script>`,
);

/** A to-do list below a checkbox that selects all items. */
const TODOS = page(
  'To-dos',
  `<section><input type="checkbox"><ul>${['Buy milk', 'Call Ann']
    .map((item) => `<li><input type="checkbox">${item}</li>`)
    .join('')}</ul></section>`,
);

/** A page that asks whether to delete a file. It can ask about another file in the same dialog or in a new one. */
const QUESTION = page(
  'Question',
  `<button>Refresh</button><div id="place"></div><script>
    const textOf = (name) => name + ' will be deleted for everyone.';
    const reuse = (name) => { document.querySelector('dialog p').textContent = textOf(name); };
    const replace = (name) => {
      place.innerHTML = '<dialog open style="top: 200px"><h2>Delete this file?</h2>' +
        '<p>' + textOf(name) + '</p><button onclick="tell(this.textContent)">Delete</button></dialog>';
    };
    replace('Plan.pdf');
  </script>`,
);

/**
 * A form whose rows are only numbered. `change` shows other amounts, and gives each row a new number. Amounts stay in their
 * elements, unless the page reuses the elements in order.
 */
const guests = (way: 'moved' | 'reused') =>
  page(
    'Guests',
    `<form></form><script>
      const form = document.querySelector('form');
      const rows = new Map();
      const create = () => {
        const row = document.createElement('section');
        row.innerHTML = '<b></b> <i>1</i> <input type="number"> <button type="button">Remove</button> <button type="button">×</button>';
        row.onclick = ({ target }) => { if (target.type === 'button') tell(row.querySelector('input').value); };
        return row;
      };
      const change = (amounts) => {
        form.replaceChildren(...amounts.map((amount, index) => {
          const key = '${way}' === 'moved' ? amount : index;
          const row = rows.get(key) ?? create();
          rows.set(key, row);
          row.firstChild.textContent = '${way === 'moved' ? 'Guest ' : ''}' + (index + 1);
          row.querySelector('input').value = amount;
          row.lastChild.ariaLabel = 'Cancel guest ' + (index + 1);
          return row;
        }));
      };
      change([10, 20, 30]);
    </script>`,
  );

/** A page with four buttons, each in a section with another kind of title. `show` replaces all sections. */
const TITLED = page(
  'Titled',
  `<div id="sections"></div><script>
    const show = (title) => {
      const add = (kind) => '<button onclick="tell(\\'' + kind + ' ' + title + '\\')">Delete ' + kind + '</button>';
      sections.innerHTML =
        '<div role="tabpanel" aria-label="' + title + '">' + add('tab') + '</div>' +
        '<div role="dialog" aria-labelledby="title"><b id="title">' + title + '</b>' + add('dialog') + '</div>' +
        '<fieldset><legend>' + title + '</legend>' + add('group') + '</fieldset>' +
        '<main><header><h1>' + title + '</h1></header><h2>Actions</h2>' + add('page') + '</main>';
    };
    show('Invoices');
  </script>`,
);

/** A table with values that change while its rows stay the same, and cards with the same kind of values. */
const SERVERS = page(
  'Servers',
  `<table><tbody>${[
    'web-1<td>10 %<td>512 MB<td>up for 59 min',
    'web-2<td>10 %<td>512 MB<td>up for 3 h',
    'Backup<td>12 GB',
    'Backup<td>13 GB',
    'Order 1001<td>1 GB',
    'Gate 112 B',
    'Call at 9:30',
    'Visit<td>10:30',
  ]
    .map((cells) => `<tr><td>${cells}<td><button onclick="press(this)">Stop</button>`)
    .join('')}</table>
  ${['mail', 'cache'].map((name, index) => `<section><h2>${name}</h2><p>${index + 1}5 % <button onclick="tell('${name}')">Clear</button></p></section>`).join('')}
  <script>
    const press = (button) => tell('row ' + button.closest('tr').rowIndex);
    const change = (texts) => {
      for (const cell of document.querySelectorAll('td, p')) {
        const text = cell.firstChild;
        if (text?.data in texts) text.data = texts[text.data];
      }
    };
  </script>`,
);

/**
 * Stores the text that `showNext` will put in place of the current one. The surrounding elements
 * and the buttons stay the same, except in the list `homes`, which is drawn again.
 */
const replaceable = (text: string, next: string) => `<i data-next="${next}">${text}</i>`;

/** A page that shows other items by replacing only the texts beside its buttons. It draws its last list again. */
const REUSED = page(
  'Reused',
  `<table>
    <tr><td>Storage<td>${replaceable('5 GB', '50 GB')}<td><button>Order</button>
    <tr><td>${replaceable('Support', 'Training')}<td>Daily<td><button>Order</button></table>
  <p>${replaceable('5 GB', '500 GB')} <button>Buy</button></p><p>Pen <button>Buy</button></p>
  <div><h2>Ann</h2><ul><li>${replaceable('Vase', 'Chair')}</ul><button>Ship</button></div>
  <div><h2>Bob</h2><ul><li>Lamp</ul><button>Ship</button></div>
  <p>Massage ${replaceable('30 min', '90 min')} <button>Book</button></p>
  <p>${replaceable('Haircut', 'Sauna')} <button>Book</button></p>
  <ul id="homes"><li>${replaceable('Flat, 2 rooms', 'Flat, 4 rooms')} <button>Rent</button><li>House <button>Rent</button></ul>
  <script>
    const showNext = () => {
      for (const each of document.querySelectorAll('[data-next]')) each.textContent = each.dataset.next;
      homes.innerHTML = homes.innerHTML;
    };
  </script>`,
);

/** Two forms with the same button. New messages appear above one of them. */
const MESSAGES = page(
  'Messages',
  `${['General', 'Thread']
    .map(
      (name) => `<section><h2>${name}</h2><div><ul><li>Good morning, ${name}</ul>
        <textarea></textarea><button onclick="tell('${name}')">Send</button></div></section>`,
    )
    .join('')}`,
);

/** A chart that undoes all scrolling, as in React Flow. */
const CHART = page(
  'Chart',
  `<div id="chart" style="height: 300px; overflow: hidden" onscroll="scrollTop = 0">
    <button style="margin: 200px 0 900px" onclick="tell('zoomed')">Zoom in</button></div>`,
);

/** A list with a single option, below a field of a page that has more elements than a snapshot lists. */
const SINGLE_OPTION = page(
  'Single option',
  `<input role="combobox" aria-expanded="true" aria-haspopup="listbox">${'<button>Room</button>'.repeat(80)}
  <ul role="listbox" style="position: absolute; top: 102px; left: 0; z-index: 1; margin: 0; height: 30px; background: white">
    <li role="option">Grace Hopper</li></ul>`,
);

/**
 * Both the cell, which has a label such as “08/1/2027”, and the `span` inside it look like
 * something to choose. A snapshot that took both would contain each day twice.
 */
const PRIMEREACT = page(
  'Calendar of PrimeReact',
  `<table role="grid">${[0, 7, 14, 21, 28]
    .map((before) => {
      const days = WEEK.map((_, index) => before + index + 1).filter((day) => day < 32);
      const cells = days.map(
        (day) => `<td aria-label="08/${day}/2027"><span aria-selected="false">${day}</span></td>`,
      );
      return `<tr>${cells.join('')}</tr>`;
    })
    .join('')}</table>`,
);

/** The options of the second list depend on the first, and appear a moment after it has changed. */
const DEPENDENT_LISTS = page(
  'Dependent lists',
  `<select name="country" onchange="setTimeout(() => state.add(new Option('Ohio')), 500)">
    <option>Choose a country<option>USA</select>
  <select name="state" id="state"><option>Choose a state</select>`,
);

/**
 * What a tool returns, as far as the tests read it by name.
 */
interface Result {
  success: boolean;
  /**
   * Present after a success too: the tests then expect an empty code and an empty message.
   */
  error: { code: string; message: string };
  /**
   * Members that differ between tools, such as `clicked` or `snapshotJson`, are `unknown` and must
   * be converted or matched before use.
   */
  [member: string]: unknown;
}

/**
 * Gives slow machines time. The locator helpers include it, so a test that expects a tool to give
 * up has to put its own shorter `timeout_ms` after the locator; the later member wins.
 */
const PATIENT = { timeout_ms: 30_000 };

/**
 * Assigned before the first test and read by the helpers below, which therefore can't be called
 * while the tests are being collected.
 */
let site: Site;
let browser: Awaited<ReturnType<typeof startBrowserProgram>>;

/**
 * Runs the tool inside the browser program, where `call` is available to scripts. The input
 * travels as JSON, which drops members that are undefined: a locator without an `index`, or a
 * click with an undefined `value`, arrives without that member.
 */
const call = (name: string, input: object) =>
  browser.program.runCommand<Result>({
    script: `return call('${name}', ${JSON.stringify(input)})`,
  });
/**
 * Waits for the page to load before returning, so that its scripts have drawn their lists when the
 * first snapshot is taken.
 */
const open = async (path: string) => {
  const url = site.origin + path;
  expect((await call('browser_navigate', { url })).error.message).toBe('');
  await call('browser_wait_for', { condition: 'load', load_state: 'load', ...PATIENT });
};
/**
 * Takes a snapshot, which arrives as JSON inside the result and is parsed here. The result has
 * `elements`, whose entries carry a description, a locator and often a `row`, the name of the item
 * to which the element belongs, and `visible_text`. A selector limits it to one part of the page.
 */
const read = async (selector = 'body') => {
  const { snapshotJson } = await call('browser_snapshot', {
    selector,
    include_image: false,
    ...PATIENT,
  });
  return JSON.parse(String(snapshotJson));
};
/** Runs JavaScript in the page, as the page's own code would. */
const runInPage = (expression: string) =>
  browser.program.runCommand({
    script: `
      const { activeTabId } = await call('browser_tab_list');
      await (await guestOf(activeTabId)).evaluate(${JSON.stringify(expression)});`,
  });
/**
 * Compares the whole text, so an additional click fails the test just as a missing or wrong one
 * does. It repeats the check because the page may write its line shortly after the tool has
 * returned.
 */
const hears = (text: string) =>
  eventually(async () => expect((await read('#heard')).visible_text).toBe(text));
/**
 * Names an element without a snapshot, by its role and its accessible name.
 */
const named = (role: string, name: string) => ({
  locator_kind: 'role',
  locator_value: role,
  locator_name: name,
  ...PATIENT,
});
/** Returns an element's locator from a snapshot, in the form in which agents use it in other calls. */
const locatorOf = ({ locator_kind, locator_value, index }: Record<string, unknown>) => ({
  locator_kind,
  locator_value,
  index,
  ...PATIENT,
});
/**
 * With a selector there is no description or row from a snapshot, so these calls test how a tool
 * acts on an element rather than how it recognizes one.
 */
const css = (selector: string) => ({
  locator_kind: 'css',
  locator_value: selector,
  ...PATIENT,
});

// Starting the browser once saves time, but tests in this file thereby share its tabs and must
// each begin with `open`. The page under `/routed` changes its address to `/routed/left` before it
// reloads, so the site has to serve the same page there as well.
beforeAll(async () => {
  site = await serveSite({
    '/sliding': SLIDING,
    '/restless': RESTLESS,
    '/shifted': SHIFTED,
    '/rows': ROWS,
    '/same': people('same elements'),
    '/moved': people('moved elements'),
    '/anew': people('anew'),
    '/sorted': people('sorted'),
    '/loaded': people('loaded'),
    '/routed': people('routed'),
    '/routed/left': people('routed'),
    '/loose': LOOSE,
    '/alike': ALIKE,
    '/calendar': CALENDAR,
    '/element-plus': ELEMENT_PLUS,
    '/big-calendar': BIG_CALENDAR,
    '/jquery-ui': JQUERY_UI,
    '/range-picker': RANGE_PICKER,
    '/availability': AVAILABILITY,
    '/select': SELECT,
    '/ag-grid': AG_GRID,
    '/guests': GUESTS,
    '/endless': endless('the page'),
    '/endless-box': endless('the list'),
    '/renamed': RENAMED,
    '/checked': CHECKED,
    '/covered': COVERED,
    '/drawn': DRAWN,
    '/namesakes': NAMESAKES,
    '/refilled': REFILLED,
    '/counted': COUNTED,
    '/board': BOARD,
    '/likes': LIKES,
    '/primereact-rows': expandableRows('PrimeReact'),
    '/vuetify-rows': expandableRows('Vuetify'),
    '/nested': NESTED,
    '/names': NAMES,
    '/writing': WRITING,
    '/hidden-section': sections('hides'),
    '/removed-section': sections('removes'),
    '/todos': TODOS,
    '/question': QUESTION,
    '/titled': TITLED,
    '/shopping': SHOPPING,
    '/votes': VOTES,
    '/steppers': STEPPERS,
    '/folders': FOLDERS,
    '/seats': SEATS,
    '/moved-guests': guests('moved'),
    '/reused-guests': guests('reused'),
    '/customers': DETAILS,
    '/servers': SERVERS,
    '/reused': REUSED,
    '/messages': MESSAGES,
    '/chart': CHART,
    '/single-option': SINGLE_OPTION,
    '/primereact': PRIMEREACT,
    '/dependent-lists': DEPENDENT_LISTS,
  });
  browser = await startBrowserProgram();
});

// If the setup has failed, one or both variables are still undefined; the question marks keep a
// second error from hiding the first.
afterAll(async () => {
  await browser?.stop();
  site?.close();
});

it('browser_click hits the intended element even if the element is moving', async () => {
  await open('/sliding');
  // “Open” toggles the panel, and the tool is asked for a row immediately afterwards, while the
  // panel is still sliding in. The second click on “Open” sends it away again, so the next round
  // starts with a new slide.
  for (const row of ['C', 'B']) {
    await call('browser_click', named('button', 'Open'));
    expect(await call('browser_click', named('button', `Row ${row}`))).toMatchObject({
      clicked: true,
    });
    await call('browser_click', named('button', 'Open'));
  }
  // The trap covers the button only part of the time, so a single click could succeed by luck.
  for (let time = 0; time < 3; time++) {
    expect(await call('browser_click', css('#busy'))).toMatchObject({ clicked: true });
  }
  await hears('C B busy busy busy');
  await open('/restless');
  expect(await call('browser_click', css('button'))).toMatchObject({ clicked: true });
  await hears('restless');
  await open('/shifted');
  expect(await call('browser_click', css('button'))).toMatchObject({ clicked: true });
  await hears('bought');
});

it('browser_click finds an element of the last snapshot although the element before it has disappeared', async () => {
  await open('/rows');
  const { elements } = await read();
  // Entry 0 is “Accept cookies”, which removes itself, and entry 2 is the button of B. Counted on
  // the changed page, index 2 would be C, so the expected text is B.
  for (const place of [0, 2]) {
    const locator = locatorOf(elements[place]);
    expect(await call('browser_click', locator)).toMatchObject({
      clicked: true,
    });
  }
  await hears('B');
});

it.each(['same', 'moved', 'anew', 'sorted', 'loaded', 'routed'])(
  'browser_click finds the right row without a new snapshot after the page has rendered its list again: %s',
  async (way) => {
    await open(`/${way}`);
    const { elements } = await read();
    // Looks up a button by its word and by the person in its row, in the snapshot that was taken
    // before the first click.
    const press = (word: string, name: string) => {
      const found = elements.find(
        ({ description, row }: Record<string, string>) => description === word && row === name,
      );
      const { locator_kind, locator_value, index } = found;
      // Writes the index into the locator as `>> nth=`, the other form in which it can be given;
      // `locatorOf` passes it as a separate member.
      const nth = index === undefined ? '' : ` >> nth=${index}`;
      const locator = { locator_kind, locator_value: locator_value + nth };
      return call('browser_click', { ...locator, ...PATIENT });
    };
    // All five presses use the same snapshot. After the first, Bob Hill moves from the third row
    // to the second, and in the sorted list the order is reversed after each press, so old
    // positions lead to other people.
    const presses = [
      ['Delete', 'Ann Smith'],
      ['Open', 'Cid Hill'],
      ['Delete', 'Bob Hill'],
      ['Rename', 'Ann Jones'],
      ['Delete', 'Eve Fox'],
    ] as const;
    for (const [word, name] of presses) {
      expect(await press(word, name)).toMatchObject({ clicked: true });
    }
    await hears(presses.map((each) => `${each.join(' ')},`).join(' '));
    const gone = await press('Open', 'Ann Smith');
    // Ann Smith was deleted first. Where rows are filled by position, her button still exists and
    // now serves somebody else, so the tool can't say that it's gone; in the other variants her
    // elements were replaced or removed.
    const state = way === 'same' ? 'may now belong to another item' : 'is no longer on the page';
    expect(gone.error.message).toBe(`“Open” of “Ann Smith” ${state}. Take a fresh snapshot.`);
  },
);

it('browser_click still accepts locators of an earlier snapshot after a later one was taken', async () => {
  await open('/same');
  const press = async (name: string, { elements }: Awaited<ReturnType<typeof read>>) => {
    const found = elements.find(
      (each: Record<string, string>) => each.description === 'Delete' && each.row === name,
    );
    const locator = locatorOf(found);
    expect(await call('browser_click', locator)).toMatchObject({ clicked: true });
  };
  // The two snapshots are used alternately while the rows are reused. In the first one, Bob Hill
  // is in the third row, and after Ann Smith is deleted he is in the second. Eve Fox is finally
  // pressed with the first snapshot, although two later ones were taken in between.
  const first = await read();
  await press('Ann Smith', first);
  const second = await read();
  await press('Bob Hill', first);
  await press('Cid Hill', second);
  await press('Dora Fox', await read());
  await press('Eve Fox', first);
  await hears(
    'Delete Ann Smith, Delete Bob Hill, Delete Cid Hill, Delete Dora Fox, Delete Eve Fox,',
  );
});

it('browser_click accepts an element from a snapshot of the previous page if the new page contains the same element', async () => {
  await open('/same');
  const { elements } = await read();
  const press = async (name: string) => {
    const found = elements.find(
      (each: Record<string, string>) => each.description === 'Delete' && each.row === name,
    );
    const locator = locatorOf(found);
    return (await call('browser_click', locator)).error.code;
  };
  // No row for Bob Hill exists on this page, although it has “Delete” buttons too.
  await open('/loose');
  expect(await press('Bob Hill')).toBe('element_changed');
  // The sorted list contains the same people as the page of the snapshot. Deleting Ann Smith also
  // reverses it, and Cid Hill must still be found with the old locator.
  await open('/sorted');
  await press('Ann Smith');
  expect(await press('Cid Hill')).toBe('');
  await hears('Delete Ann Smith, Delete Cid Hill,');
  // What the tool does to tell elements apart must not show up in later snapshots as `:not(` parts
  // of a locator.
  expect(JSON.stringify(await read())).not.toContain(':not(');
});

it('browser_click finds one of several identical buttons, but refuses it if the text around it has changed', async () => {
  await open('/loose');
  const { elements } = await read();
  await browser.program.runCommand({
    script: `
      const { activeTabId } = await call('browser_tab_list');
      await (await guestOf(activeTabId)).evaluate('change()');`,
  });
  // Rows are named after the team here, so both buttons of a team have the same description and
  // row, and `at` chooses between them.
  const press = async (word: string, row: string, at = 0) => {
    const found = elements.filter(
      (each: Record<string, string>) => each.description === word && each.row === row,
    );
    return (await call('browser_click', locatorOf(found[at]))).error.code;
  };
  // Bob of Team Two is found although the team has moved to the front. Bob of Team One is refused
  // because his neighbor Ann is gone, so it's no longer certain which button was meant. “Save”
  // beside “Mail” is refused because the text next to it now says “Not saved”.
  expect(await press('Delete', 'Team Two', 1)).toBe('');
  expect(await press('Save', 'Phone')).toBe('');
  expect(await press('Delete', 'Team One', 1)).toBe('element_changed');
  expect(await press('Save', 'Mail')).toBe('element_changed');
  await hears('Two Bob phone');
});

it('browser_click hits the intended one of two identical checkboxes in a list item after the list was sorted', async () => {
  await open('/alike');
  const { elements } = await read();
  // Picks elements by tag and position in the snapshot. The `div` entries are the text boxes, with
  // “Note” second. The inputs go in pairs of “paid” and “sent”: 0 and 1 are Ann's, 2 and 3 Bob's,
  // and 4 and 5 Cid's.
  const press = async (tag: string, at: number) => {
    const found = elements.filter((each: Record<string, string>) => each.tag === tag)[at];
    return (await call('browser_click', locatorOf(found))).error.message;
  };
  expect(await press('div', 1)).toBe('');
  expect(await press('input', 1)).toBe('');
  await browser.program.runCommand({
    script: `
      const { activeTabId } = await call('browser_tab_list');
      await (await guestOf(activeTabId)).evaluate('draw(["Dan", "Cid", "Ann"])');`,
  });
  // The list now reads Dan, Cid, Ann. Input 0 must be Ann's “paid” in the last row, input 2 has no
  // row anymore because Bob is gone, and input 5 is Cid's “sent” in the middle row. Nothing but
  // the name in the row and the order within the row distinguishes them.
  expect(await press('input', 0)).toBe('');
  expect(await press('input', 2)).toMatch(/^The input element of “Bob” is no longer on the page/);
  expect(await press('input', 5)).toBe('');
  await hears('Note Ann sent Ann paid Cid sent');
});

it('browser_snapshot lists all days of a calendar as clickable elements', async () => {
  await open('/calendar');
  const { elements } = await read();
  const said = elements.map(({ description }: { description: string }) => description);
  expect(said[0]).toBe('Guest');
  expect(said.filter((text: string) => text.startsWith('Choose'))).toHaveLength(31);
  expect(said).not.toContain('Copy');
  expect(said).not.toContain('Find');
  // The last entry is day 31, at `length - 1`, so `length - 8` is day 24, exactly a week earlier.
  const day = locatorOf(elements[said.length - 8]);
  expect(await call('browser_click', day)).toMatchObject({ clicked: true });
  const guest = locatorOf(elements[0]);
  expect(await call('browser_fill', { ...guest, value: 'Ann' })).toMatchObject({ filled: true });
  await hears('24');
});

it('browser_click never confuses elements with the same name after one of them was removed or changed', async () => {
  await open('/namesakes');
  const { elements } = await read();
  const press = (name: string, at = 0) => {
    const found = elements.filter((each: Record<string, string>) => each.description === name)[at];
    return call('browser_click', locatorOf(found));
  };
  // The same locator is pressed twice. The first time deletes “Ann”; the second time, the first
  // row is “Ann, Admin”, whose name also contains “Ann” but who is another person.
  expect(await press('Delete')).toMatchObject({ clicked: true });
  expect((await press('Delete')).error.code).toBe('element_changed');
  // Changes the title of the first June to July, and the label of the day from 1 July to 29 July,
  // which is a Wednesday too.
  await browser.program.runCommand({
    script: `
      const { activeTabId } = await call('browser_tab_list');
      await (await guestOf(activeTabId)).evaluate(
        'document.querySelector("#months b").textContent = "July"; showDay(29)');`,
  });
  expect((await press('Wednesday, July 1, 2026')).error.code).toBe('element_changed');
  // The first “Choose a year” now stands below July and is refused, while the second still stands
  // below June and works. Taking the first one for the second, or the other way round, would log
  // another month.
  expect((await press('Choose a year')).error.code).toBe('element_changed');
  expect(await press('Choose a year', 1)).toMatchObject({ clicked: true });
  // Entry 2 was “Bob, Admin”. The new “Bob, Guest” shares half of the name and must not be taken
  // for him.
  await browser.program.runCommand({
    script: `
      const { activeTabId } = await call('browser_tab_list');
      await (await guestOf(activeTabId)).evaluate('people = ["Bob, Guest", "Eve", "Fox"]; draw()');`,
  });
  expect((await press('Delete', 2)).error.code).toBe('element_changed');
  // After the click there are two buttons called “Next”, of which the old one is hidden. The
  // message must speak of the old one instead of clicking its successor.
  expect(await press('Next')).toMatchObject({ clicked: true });
  expect((await press('Next')).error.message).toBe('“Next” is hidden. Take a fresh snapshot.');
  await hears('Ann. June Next');
});

it.each([
  ['/element-plus', 'Next Month', '12/15/2026'],
  ['/big-calendar', 'Next', 'February'],
])(
  'browser_click refuses a calendar day from an old snapshot after the month has changed: %s',
  async (path, next, result) => {
    await open(path);
    const { elements } = await read();
    const press = (name: string) => {
      const found = elements.find((each: Record<string, string>) => each.description === name);
      return call('browser_click', locatorOf(found));
    };
    // The first press shows that the locator works as long as the month is the same. After the
    // change there is still a cell with the text 15, so a click would succeed but choose a day in
    // another month; the expected text contains just the first choice.
    expect(await press('15')).toMatchObject({ clicked: true });
    expect(await press(next)).toMatchObject({ clicked: true });
    expect((await press('15')).error.message).toBe(
      '“15” is no longer on the page. Take a fresh snapshot.',
    );
    await hears(result);
  },
);

it('browser_click doesn’t click a day in another date picker if the date picker with the requested day has closed', async () => {
  await open('/jquery-ui');
  // The snapshot covers the popup alone. Choosing the 9 closes the popup, but the other picker
  // goes on showing a 10 that looks the same, and a click there would log “inline 10”.
  const { elements } = await read('#popup');
  const press = (name: string) => {
    const found = elements.find((each: Record<string, string>) => each.description === name);
    return call('browser_click', locatorOf(found));
  };
  expect(await press('9')).toMatchObject({ clicked: true });
  expect((await press('10')).error.code).toBe('element_changed');
  await hears('popup 9');
});

it.each([
  [
    'the arrows of a range picker after the month has changed',
    '/range-picker',
    ['Next month', 'Next month', 'Previous month'],
    'January February January',
  ],
  ['several options that have no role', '/select', ['Red', 'Blue'], 'Red Blue'],
  ['a table header after sorting by another column', '/ag-grid', ['City', 'Name'], 'City Name'],
])('browser_click works in common UI components: %s', async (_, path, clicks, result) => {
  await open(path);
  const { elements } = await read();
  // All clicks use the first snapshot. In the range picker, the titles above the arrows change
  // with each click, from December and January to January and February and so on, yet the arrows
  // must stay usable. This is the opposite of the calendar days, which must be refused after such
  // a change.
  for (const name of clicks) {
    const found = elements.find((each: Record<string, string>) => each.description === name);
    expect(await call('browser_click', locatorOf(found))).toMatchObject({ clicked: true });
  }
  await hears(result);
});

it('browser_click tells the two calendars of a range picker apart after their months have changed', async () => {
  await open('/range-picker');
  const { elements } = await read();
  // For the buttons with the months, the row is the month that they showed when the snapshot was
  // taken.
  const press = (name: string, row?: string) => {
    const found = elements.find(
      (each: Record<string, string>) => each.description === name && each.row === row,
    );
    return call('browser_click', locatorOf(found));
  };
  expect(await press('Next month')).toMatchObject({ clicked: true });
  // In the snapshot, January was on the right; now the left calendar shows January and the right
  // one February. The locator still means the right one, hence “right” and then “left” in the
  // expected text. Searching by the name of the month would click the wrong calendar.
  expect(await press('Choose a month', 'January')).toMatchObject({ clicked: true });
  expect(await press('Choose a month', 'December')).toMatchObject({ clicked: true });
  await hears('January right left');
});

it('browser_click refuses a “Remove” button if the name next to the button has changed since the snapshot', async () => {
  await open('/availability');
  const { elements } = await read();
  const remove = elements.find((each: Record<string, string>) => each.description === 'Remove');
  // The first click removes Ann, and the same button now stands beside Bob. Pressing it again with
  // the old locator would remove him, so the expected text ends after Ann.
  expect(await call('browser_click', locatorOf(remove))).toMatchObject({ clicked: true });
  expect((await call('browser_click', locatorOf(remove))).error.code).toBe('element_changed');
  await hears('Ann');
});

it('browser_click doesn’t click a button in another form row if the row with the requested button was removed', async () => {
  await open('/guests');
  const { elements } = await read();
  const press = (name: string) => {
    const found = elements.find((each: Record<string, string>) => each.description === name);
    return call('browser_click', locatorOf(found));
  };
  // `find` returns the first “Remove”, which is Ann's. After Cid is added, the number of rows is
  // the same as in the snapshot, so counting rows wouldn't reveal that the first one is Bob's.
  expect(await press('Remove')).toMatchObject({ clicked: true });
  expect(await press('Add guest')).toMatchObject({ clicked: true });
  expect((await press('Remove')).error.code).toBe('element_changed');
  await hears('Ann');
});

it('browser_click finds elements that have stayed in place while everything around them was replaced', async () => {
  await open('/refilled');
  const { elements } = await read();
  // Each name is looked up in the single snapshot from the beginning. “More” must survive three
  // changes of the goods beside it. The second “Call” finds the task in the other list, and “Bob”
  // and “Cid” have moved up since the snapshot because the senders before them are gone.
  const presses = ['More', 'More', 'More', 'Add', 'Call', 'Call', 'Ann', 'Bob', 'Cid', '5', '9'];
  for (const name of presses) {
    const found = elements.find((each: Record<string, string>) => each.description === name);
    expect((await call('browser_click', locatorOf(found))).error.message).toBe('');
  }
  // The first “Add” in the snapshot is the one beside “Desk”, which logs “Desk” instead of its own
  // text. The “Add” buttons of the goods log nothing.
  await hears(presses.join(' ').replace('Add', 'Desk'));
});

it('browser_click refuses a button if the date next to the button has changed since the snapshot', async () => {
  await open('/counted');
  const { elements } = await read();
  const press = async (name: string, row?: string) => {
    const found = elements.find(
      (each: Record<string, string>) => each.description === name && each.row === row,
    );
    return (await call('browser_click', locatorOf(found))).error.code;
  };
  // Bob's click draws the list without him and with new numbers. Ann's row goes from 8 to 9 likes
  // and is still found, whereas the row with the dentist goes from 4 May to 11 May and is refused.
  expect(await press('Follow', 'Bob')).toBe('');
  expect(await press('Follow', 'Ann')).toBe('');
  expect(await press('Cancel')).toBe('element_changed');
  await hears('Bob Ann');
});

it('browser_snapshot never assigns an element to the wrong card or row', async () => {
  await open('/board');
  const { elements } = await read();
  // An element without a row appears as “none”: the tool should rather give no row than guess one.
  // Only the “Buy” button with the badge beside it gets “Sale”, the “Edit” buttons in running text
  // get nothing, and both fields of a table row are named after the product, not after the price.
  const rows = elements.map(({ row = 'none' }: Record<string, string>) => row);
  expect(rows.join(' ')).toBe(
    'Ann Cid Ann Dora none none none Sale none none none none Chair Chair Table Table',
  );
});

it('browser_click finds a button after the count in its text has changed', async () => {
  await open('/likes');
  const { elements } = await read();
  // The index stands for a person: 0 is Ann and 1 is Bob. When Bob is pressed for the last time,
  // his button says “Like (5)” instead of the “Like (3)” of the snapshot, and Ann's has said both
  // “Like (3)” and “Like (4)”.
  for (const index of [1, 1, 0, 1]) {
    expect(await call('browser_click', locatorOf(elements[index]))).toMatchObject({
      clicked: true,
    });
  }
  await hears('Bob Bob Ann Bob');
});

it.each(['/primereact-rows', '/vuetify-rows'])(
  'browser_click doesn’t click a button in another table row if the row with the requested button was collapsed: %s',
  async (path) => {
    await open(path);
    const press = async (name: string, { elements }: Awaited<ReturnType<typeof read>>) => {
      const found = elements.find((each: Record<string, string>) => each.description === name);
      return (await call('browser_click', locatorOf(found))).error.code;
    };
    // Opens Ann's details first, so that the snapshot after it contains exactly one “Order”
    // button, which is hers.
    expect(await press('Details of Ann', await read())).toBe('');
    const snapshot = await read();
    expect(await press('Order', snapshot)).toBe('');
    // Opening Bob's details adds a second “Order” row with the same text. Hers is still there and
    // must be hit. Collapsing her row then leaves just Bob's, which would be the only match for
    // the old locator but belongs to another person.
    expect(await press('Details of Bob', snapshot)).toBe('');
    expect(await press('Order', snapshot)).toBe('');
    expect(await press('Details of Ann', snapshot)).toBe('');
    expect(await press('Order', snapshot)).toBe('element_changed');
    await hears('Ann Ann');
  },
);

it.each(['/endless', '/endless-box'])(
  'browser_press can scroll through a list that loads more rows at the end (page: %s)',
  async (path) => {
    await open(path);
    // Room 47 doesn't exist at first. The list starts with 10 rows and grows by 10 whenever its
    // end comes near, so the room arrives with the fifth group, 41 to 50.
    const find = async () => {
      const { elements } = await read();
      return elements.find(
        ({ description, row }: Record<string, string>) =>
          description === 'Open' && row === 'Room 47',
      );
    };
    // Waits until scrolling has ended: it compares the position of the first row every 200 ms and
    // returns when two values in a row are equal. The page's promise is awaited by `evaluate`.
    const rest = () =>
      browser.program.runCommand({
        script: `
          const { activeTabId } = await call('browser_tab_list');
          await (await guestOf(activeTabId)).evaluate(\`new Promise((done) => {
            let last;
            const look = () => {
              const { top } = document.querySelector('li').getBoundingClientRect();
              if (top === last) return done();
              last = top;
              setTimeout(look, 200);
            };
            look();
          })\`);`,
      });
    let found = await find();
    // Twenty presses are the upper limit. If the room hasn't appeared by then, `locatorOf` gets
    // undefined and throws, which ends the test instead of letting it scroll on.
    for (let page = 0; page < 20 && !found; page++) {
      expect(await call('browser_press', { ...css('ul'), key: 'PageDown' })).toMatchObject({
        pressed: true,
      });
      await rest();
      found = await find();
    }
    const locator = locatorOf(found);
    expect(await call('browser_click', locator)).toMatchObject({ clicked: true });
    await hears('Open47');
  },
);

it('browser_click refuses a button whose text has changed', async () => {
  await open('/renamed');
  const { elements } = await read();
  const press = async (word: string, row?: string) => {
    const found = elements.find(
      (each: Record<string, string>) => each.description === word && each.row === row,
    );
    return (await call('browser_click', locatorOf(found))).error.message;
  };
  // The second element names the row and is needed for “Add”, which both products have.
  const presses = [
    ['More'],
    ['Next'],
    ['Follow'],
    ['Add', 'Chair'],
    ['Delete order 1001'],
  ] as const;
  for (const [word, row] of presses) expect(await press(word, row)).toBe('');
  // Every button is still in its old place, now with another text, such as “Unfollow” for “Follow”
  // or 1002 for 1001. A second click could undo the first or delete another order, so each must be
  // refused by its old name.
  for (const [word, row] of presses) {
    const name = row ? `“${word}” of “${row}”` : `“${word}”`;
    expect(await press(word, row)).toContain(`${name} is no longer on the page.`);
  }
  // Choosing page 2 renames both buttons: “Go to page 2” becomes “Page 2”, and “Page 1” becomes
  // “Go to page 1”. The last press therefore fails, although the visible text of that button is
  // still 1.
  expect(await press('Go to page 2')).toBe('');
  expect(await press('Page 1')).toContain('“Page 1” is no longer on the page.');
  await hears('More Next Follow AddChair gone 2');
});

it('browser_click can click a button that is enabled only when the current field loses the focus', async () => {
  await open('/checked');
  // Leaves the focus in the field, so its `change` event hasn't come yet and “Send” is still
  // disabled when the click is requested.
  await call('browser_fill', { ...css('input'), value: 'ann@example.com' });
  expect(await call('browser_click', css('#send'))).toMatchObject({ clicked: true });
  await hears('sent');
  // Repeats the call if the page is too busy to respond within the time limit. In that case, the error has no reason.
  const expectRefusal = (locator: object, reason: RegExp) =>
    eventually(async () => {
      const { error } = await call('browser_click', { ...locator, timeout_ms: 1000 });
      expect(error.message).toMatch(reason);
    });
  await expectRefusal(css('#pay'), /The element is disabled/);
  await expectRefusal(css('#gone'), /No element matches the locator/);
  // The page has two buttons, with the indexes 0 and 1, so 2 is the first index that is too high.
  await expectRefusal(
    { ...css('button'), index: 2 },
    /The index is too high\. Number of elements that match the locator: \d\./,
  );
});

it('browser_snapshot lists an open menu or dialog before the elements that the menu or dialog covers', async () => {
  await open('/covered');
  // Returns the descriptions of the first entries, since these tests are about the order and not
  // about the whole list.
  const first = async (count: number) => {
    const { elements } = await read();
    return elements.slice(0, count).map(({ description }: { description: string }) => description);
  };
  // A table row that can get the focus is listed with its joined text, “AnnEdit”, followed by its
  // cell and the button in it.
  expect(await first(5)).toEqual(['Start', 'Start', 'AnnEdit', 'Ann', 'Edit']);
  const show = (selector: string) =>
    browser.program.runCommand({
      script: `
        const { activeTabId } = await call('browser_tab_list');
        await (await guestOf(activeTabId)).evaluate(
          'document.querySelector("${selector}").hidden = false');`,
    });
  await show('ul.over');
  expect(await first(3)).toEqual(['Copy', 'Move', 'Start']);
  await show('[role=dialog]');
  // The dialog was opened last and comes first, followed by the menu that is still open beneath
  // it.
  expect(await first(5)).toEqual(['Rename', 'New name', 'Rename', 'Copy', 'Move']);
  await show('#wide');
  // Checks just that “Rome” is among the first ten, because three layers are open now and their
  // exact order isn't the point.
  expect(await first(10)).toContain('Rome');
});

it('browser_click works with custom checkboxes and select boxes that hide the native field', async () => {
  await open('/drawn');
  const { elements } = await read();
  // Joins the tag with the labels, which is how an agent can tell what a hidden native field
  // stands for. The field of type `hidden` and the one with `aria-hidden` must be missing, while
  // the link inside a label is an entry of its own without a label.
  const found = elements.map(({ tag, labels }: { tag: string; labels: string[] }) =>
    [tag, ...labels].join(' '),
  );
  expect(found).toEqual([
    'input Accept',
    'input Loud',
    'input Read more of our news, which you get by mail',
    'a',
    'input Town',
    'input Size',
  ]);
  // Clicks every native field, although none can be seen: one has no box at all, one lies outside
  // the window, and others are transparent or covered. The tool has to click what the user sees in
  // its place. For “Town” and “Size” that is the drawn list, which reacts to the mouse press.
  for (const entry of elements.filter(({ tag }: { tag: string }) => tag === 'input')) {
    const locator = locatorOf(entry);
    expect(await call('browser_click', locator)).toMatchObject({
      clicked: true,
    });
  }
  await hears('terms=true loud=true news=true list opened sizes opened');
  // The label of “news” contains a link to `#more`. The address without it shows that the tool
  // clicked the label beside the link.
  expect((await call('browser_status', {})).state).toMatchObject({
    currentUrl: `${site.origin}/drawn`,
  });
});

it('browser_click clicks a card or label itself, not the buttons and links inside it', async () => {
  await open('/nested');
  // The outer element comes before the inner one for both the card and the label. “card” and
  // “terms=true” would be replaced by “like” and “read” if the click on the outer element landed
  // on what is inside.
  for (const selector of ['#choice', '#card', '#card button', '#terms', '#terms a']) {
    expect(await call('browser_click', css(selector))).toMatchObject({ clicked: true });
  }
  await hears('chosen card like terms=true read');
});

it('browser_snapshot names controls by their visible text', async () => {
  await open('/names');
  const { elements } = await read();
  // Joins tag, description and checked state and leaves out what is empty: the checkbox without a
  // name appears as “input: true”. “Now: Pay” also shows that extra spaces in the template are
  // reduced and that the slot's text is included.
  expect(
    elements.map(({ tag, description, attributes }: Record<string, Record<string, string>>) =>
      [tag, description, attributes?.['aria-checked']].filter(Boolean).join(': '),
    ),
  ).toEqual([
    'input: Send order',
    'button: Delete row',
    'button: close',
    'span: close',
    'button: Now: Pay',
    'input: true',
    'div: Ann',
    'div: Notes',
    'select: Chosen: Medium. Options: Small, Medium',
  ]);
  // The label is misspelled, and the error must offer the options that exist, the closest first,
  // together with the values that a next call could use.
  const { error } = await call('browser_select_option', { ...css('select'), labels: ['Midium'] });
  expect(error).toEqual({
    code: 'invalid_selection',
    message:
      'The list has no option "Midium". Similar options: "Medium" (value "m"), "Small" (value "s").',
  });
});

it('browser_fill reports if a field has changed the text, and can write into code editors', async () => {
  await open('/writing');
  // The field takes five characters, so “CH-80” remains. The tool must not report success, and its
  // message has to quote what the field really contains.
  const short = await call('browser_fill', { ...css('#code'), value: 'CH-8001 Zürich' });
  expect(short).toMatchObject({ filled: false, error: { code: 'value_not_applied' } });
  expect(short.error.message).toContain('"CH-80"');
  // These fields rewrite the value as it arrives: the phone number becomes “+1 (555) 123 - 4567”,
  // and the price gets a dollar sign and commas. The input is all there in another notation, so
  // this counts as filled, unlike a text that was cut off.
  for (const field of ['#phone', '#price']) {
    expect(await call('browser_fill', { ...css(field), value: '5551234567' })).toMatchObject({
      filled: true,
    });
  }
  expect(
    await call('browser_fill', { ...named('textbox', 'Editor'), value: 'let fresh = 2;' }),
  ).toMatchObject({ filled: true });
  // Reads the drawn lines, since an element with an `EditContext` has no value of its own that
  // could be compared.
  await eventually(async () => expect((await read('#lines')).visible_text).toBe('let fresh = 2;'));
  // Typing would make the page draw the text with two additional spaces in front. Pasting draws it
  // as it is, and the comparison below accepts only that form.
  expect(await call('browser_fill', { ...css('#indenting'), value: 'if new:' })).toMatchObject({
    filled: true,
  });
  expect(
    await browser.program.runCommand({
      script: `
        const { activeTabId } = await call('browser_tab_list');
        return (await guestOf(activeTabId)).evaluate('drawn.textContent');`,
    }),
  ).toBe('if new:');
  await eventually(async () => {
    // `#drawn` shows the editor's text but is a plain `pre`. The tool should refuse it instead of
    // writing into whatever lies beneath.
    const around = await call('browser_fill', { ...css('#drawn'), value: 'new', timeout_ms: 1000 });
    expect(around.error.message).toMatch(/The element is not editable/);
  });
});

it('browser_click cannot click a page while the user is annotating it', async () => {
  await open('/sliding');
  // A point in the page for the mouse input that is sent directly to the guest below, in addition
  // to the tool's click.
  const { x, y } = { x: 350, y: 40 };
  const start = { sessionId: 'marking', theme: 'dark', maxTargets: 0, targets: [], comments: {} };
  // Runs as one script, so that no call from the test comes between the steps. It waits in a loop
  // until the overlay exists, tries the tool with a short limit and then the mouse itself, and
  // cancels the annotation at the end.
  await browser.program.runCommand({
    script: `
      const { activeTabId } = await call('browser_tab_list');
      const guest = await guestOf(activeTabId);
      await guest.evaluate('addEventListener("mousedown", () => tell("pressed"))');
      guest.send({ name: '${BROWSER_ANNOTATION_GUEST_CHANNELS.start.name}' }, ${JSON.stringify(start)});
      const overlay = 'document.querySelector("[data-vostrel-browser-annotation]") !== null';
      while (!(await guest.evaluate(overlay)));
      await call('browser_click', { locator_kind: 'css', locator_value: '#busy', timeout_ms: 500 });
      for (const type of ['mouseDown', 'mouseUp']) {
        await guest.sendInput({ type, x: ${x}, y: ${y}, button: 'left', clickCount: 1 });
      }
      guest.send({ name: '${BROWSER_ANNOTATION_GUEST_CHANNELS.cancel.name}' }, { sessionId: 'marking' });`,
  });
  await call('browser_click', css('#busy'));
  // “pressed” appears once, from the click after the cancellation. If the tool or the direct input
  // had reached the page during the annotation, the word would be there more often.
  await hears('pressed busy');
});

it('a page receives no keys and does not scroll between the submission of an annotation and its screenshot', async () => {
  await open('/sliding');
  const start = { sessionId: 'marking', theme: 'dark', maxTargets: 1, targets: [], comments: {} };
  // Submits a comment with Enter and waits until the overlay is gone, but keeps the session open.
  // The space key and the wheel movement of 400 px come in this gap and must have no effect. The
  // promise for `scrollend` is created after the cancellation, and the trailing `0` lets that call
  // return without waiting for it. The key `a` and the 100 px that follow must arrive.
  const scrollTop = await browser.program.runCommand<number>({
    script: `
      const { activeTabId } = await call('browser_tab_list');
      const guest = await guestOf(activeTabId);
      await guest.evaluate('document.body.style.height = "9000px"');
      await guest.evaluate('addEventListener("keydown", ({ key }) => tell(key))');
      guest.send({ name: '${BROWSER_ANNOTATION_GUEST_CHANNELS.start.name}' }, ${JSON.stringify(start)});
      const overlay = 'document.querySelector("[data-vostrel-browser-annotation]") !== null';
      while (!(await guest.evaluate(overlay)));
      const press = async (key) => {
        for (const type of ['keyDown', 'char', 'keyUp']) await guest.sendInput({ type, key });
      };
      const scroll = (deltaY) => guest.sendInput({ type: 'mouseWheel', x: 600, y: 600, deltaY });
      for (const type of ['mouseDown', 'mouseUp']) {
        await guest.sendInput({ type, x: 100, y: 315, button: 'left', clickCount: 1 });
      }
      await guest.insertText('Too small');
      await guest.sendInput({ type: 'keyDown', key: 'Enter' });
      while (await guest.evaluate(overlay));
      await press(' ');
      await scroll(400);
      guest.send({ name: '${BROWSER_ANNOTATION_GUEST_CHANNELS.cancel.name}' }, { sessionId: 'marking' });
      await guest.evaluate('globalThis.scrolled = new Promise((resolve) => addEventListener("scrollend", resolve)); 0');
      await press('a');
      await scroll(100);
      return guest.evaluate('scrolled.then(() => scrollY)');`,
  });
  // A result of 500 would mean that the earlier wheel movement had been delayed instead of
  // discarded.
  expect(scrollTop).toBe(100);
  await hears('a');
});

describe('after a page has changed, the browser tools', () => {
  // Returns the first entry with this name, in the given row if there is one. If nothing matches,
  // `locatorOf` throws, so a misspelled name can't pass for a refused click.
  const find = ({ elements }: Awaited<ReturnType<typeof read>>, name: string, row?: string) =>
    locatorOf(
      elements.find(
        (each: Record<string, string>) => each.description === name && (!row || each.row === row),
      ),
    );
  // Returns the error code: an empty one means that the tool has clicked, and `element_changed`
  // that it has refused.
  const click = async (locator: object) => (await call('browser_click', locator)).error.code;
  // Tells whether the condition came true within the time. Conditions that should not come true
  // are given 300 ms, since the call waits for the whole time then.
  const wait = async (locator: object, condition: string, timeout_ms = PATIENT.timeout_ms) =>
    (await call('browser_wait_for', { ...locator, condition, timeout_ms })).satisfied;

  it.each(['/hidden-section', '/removed-section'])(
    'don’t use an element of another section if the section with the requested one was closed: %s',
    async (path) => {
      await open(path);
      const snapshot = await read();
      const [street, remove] = [find(snapshot, 'Street'), find(snapshot, 'Remove')];
      // Shows the shipping section, whose field and button have the same placeholder and texts as
      // those of billing. Opening billing again must make the old locators usable once more, even
      // in the variant where the elements are new.
      await runInPage('open(shipping)');
      const filled = await call('browser_fill', { ...street, value: 'Main Street' });
      expect(filled.error.code).toBe('element_changed');
      expect(await click(remove)).toBe('element_changed');
      await runInPage('open(billing)');
      expect(await click(remove)).toBe('');
      await hears('billing');
    },
  );

  it('find a removed element again only in a section with the same title', async () => {
    await open('/titled');
    const snapshot = await read();
    const kinds = ['tab', 'dialog', 'group', 'page'];
    // Expects the same outcome for all four kinds of title: the label of a tab panel, the heading
    // of a dialog, the legend of a group, and the main heading of the page.
    const expectClicks = async (code: string) => {
      for (const kind of kinds) expect(await click(find(snapshot, `Delete ${kind}`))).toBe(code);
    };
    // `show` creates new elements each time, so the title is what remains to recognize a button
    // by. With “Customers” all are refused, and with “Invoices” they are found again.
    await runInPage(`show('Customers')`);
    await expectClicks('element_changed');
    await runInPage(`show('Invoices')`);
    await expectClicks('');
    await hears(kinds.map((kind) => `${kind} Invoices`).join(' '));
  });

  it('find a button in its row after measurements there have changed, but not after names, numbers or times have', async () => {
    await open('/servers');
    const snapshot = await read();
    // Percentages, sizes and durations are measurements of the same server and may change, even
    // from minutes to hours. The two servers also have the same values at the beginning, so their
    // names have to tell them apart.
    await runInPage(`change({
      '10 %': '57.5 %', '512 MB': '1.5 GB', 'up for 59 min': 'up for 1 h', '15 %': '25 %', '25 %': '15 %',
      '12 GB': '13 GB', '13 GB': '14 GB',
    })`);
    expect(await click(find(snapshot, 'Stop', 'web-2'))).toBe('');
    expect(await click(find(snapshot, 'Stop', 'web-1'))).toBe('');
    expect(await click(find(snapshot, 'Clear', 'mail'))).toBe('');
    // The first of the two backups was deleted, so that the second has moved up, and a new one was added.
    expect(await click(find(snapshot, 'Stop', '12 GB'))).toBe('element_changed');
    // In the snapshot, this button was in the row with index 3. The backup of 13 GB now stands in
    // the row with index 2, and the expected text asks for a click there.
    expect(await click(find(snapshot, 'Stop', '13 GB'))).toBe('');
    // These texts contain numbers too, but the numbers are part of a name or a time of day: order
    // 1007 isn't order 1001, and a visit at 11:30 isn't the one at 10:30.
    await runInPage(`change({
      'Order 1001': 'Order 1007', 'Gate 112 B': 'Gate 214 B', '10:30': '11:30',
    })`);
    expect(await click(find(snapshot, 'Stop', 'Order 1001'))).toBe('element_changed');
    expect(await click(find(snapshot, 'Stop', 'Gate 112 B'))).toBe('element_changed');
    expect(await click(find(snapshot, 'Stop', 'Visit'))).toBe('element_changed');
    await hears('row 1 row 0 mail row 2');
  });

  it.each([
    ['Order', 'Storage'],
    ['Buy', '5 GB'],
    ['Ship', 'Ann'],
    ['Book', 'Massage'],
    ['Rent', 'Flat, 2 rooms'],
  ])(
    'don’t use a button that now belongs to an item with another amount or list: “%s” of “%s”',
    async (name, row) => {
      await open('/reused');
      const button = find(await read(), name, row);
      // Changes a text next to a button that stays as it is: “Storage” goes from 5 GB to 50 GB,
      // “Massage” from 30 to 90 minutes, and Ann's list from a vase to a chair. Unlike the load of
      // a server, these describe what would be bought, booked or shipped, so the old locator must
      // be refused.
      await runInPage('showNext()');
      expect(await click(button)).toBe('element_changed');
    },
  );

  it('tell rows apart by the names in their text fields', async () => {
    await open('/shopping');
    const { elements } = await read();
    // Fills the field if there is a value and clicks otherwise. `row` is the position in the
    // snapshot, so it goes on meaning the same product after the rows have moved.
    const use = async (name: string, row: number, value?: string) => {
      const found = elements.filter((each: Record<string, string>) => each.description === name);
      const tool = value === undefined ? 'browser_click' : 'browser_fill';
      return (await call(tool, { ...locatorOf(found[row]), value })).error.code;
    };
    // Moves Milk from the first place to the last. Its button is expected to log “Milk”, not
    // “Bread”, which is now first.
    await runInPage('move()');
    expect(await use('Remove', 0)).toBe('');
    // A tool may change the row that it has used, including its name.
    expect(await use('Amount', 1, '3')).toBe('');
    expect(await use('Name', 1, 'Rye bread')).toBe('');
    expect(await use('Remove', 1)).toBe('');
    // Puts “Eggs” into the element that the tool had renamed to “Rye bread”, and “Rye bread” into
    // the one that was Milk. This change comes from the page and not from a tool, so the old
    // locators are refused, although a row with the name still exists elsewhere.
    await runInPage(`rename(['Eggs', 'Milk', 'Rye bread'])`);
    expect(await use('Remove', 1)).toBe('element_changed');
    expect(await use('Name', 0, 'Oat milk')).toBe('element_changed');
    await hears('Milk Rye bread');
  });

  it('tell rows without names apart by the values of their fields', async () => {
    await open('/votes');
    const { elements } = await read();
    const removes = elements.filter(({ description }: Record<string, string>) =>
      description?.startsWith('Remove'),
    );
    // There are two buttons in each of the three lists. `map` also passes an index and the array,
    // which `locatorOf` ignores.
    const buttons = removes.map(locatorOf);
    expect(buttons).toHaveLength(6);
    // Swaps the values 10 and 20 in all lists, as if the two rows had changed places. Since the
    // rows have no other text, all six buttons must be refused, and work again once the values are
    // back.
    await runInPage('show([20, 10])');
    for (const button of buttons) expect(await click(button)).toBe('element_changed');
    await runInPage('show([10, 20])');
    // A tool may change the row.
    await call('browser_fill', { ...css('textarea >> nth=0'), value: '30' });
    for (const button of buttons) expect(await click(button)).toBe('');
    // “=30” is the `change` event of the text area, which has no name and reports when the first
    // click takes the focus away. The six values follow list by list, with 30 in place of the
    // first 10 of the last list.
    await hears('=30 10 20 10 20 30 20');
  });

  it.each(['Add', '+'])(
    'use a row again after it has changed, and after another row was used: “%s”',
    async (name) => {
      await open('/steppers');
      const snapshot = await read();
      // Tea starts at 0 and Ink at 5, so the clicks log 1, 6, 2 and 3. After “Add” the row is a
      // copy of the old one, and after “+” it also has a new price, such as 2.5 €. Using Ink in
      // between must not make the tool forget how Tea has changed.
      for (const row of ['Tea', 'Ink', 'Tea', 'Tea'])
        expect(await click(find(snapshot, name, row))).toBe('');
      await hears('1 6 2 3');
    },
  );

  it('don’t confuse rows that share their rarest text', async () => {
    await open('/seats');
    // “Row 5” is in two rows and “Aisle” in three, so the rarest text of the first row doesn't
    // identify it. After the cancellation its place shows “Row 5” and “Window”, and just the more
    // common text gives away that this is another seat.
    const cancel = find(await read(), 'Cancel', 'Row 5');
    expect(await click(cancel)).toBe('');
    expect(await click(cancel)).toBe('element_changed');
    await hears('Row 5AisleCancel');
  });

  it('don’t confuse items inside of another item', async () => {
    await open('/folders');
    const snapshot = await read();
    // Removes Plans: the last element goes away, and the others are renamed, so the first now
    // shows “Colors”. The button for Plans must be refused, and that for Colors must be found one
    // place further up. All of this happens inside of “Design”, whose own name hasn't changed.
    await runInPage(`show(design, ['Colors', 'Fonts'])`);
    expect(await click(find(snapshot, 'Delete', 'Plans'))).toBe('element_changed');
    expect(await click(find(snapshot, 'Delete', 'Colors'))).toBe('');
    await hears('Colors');
  });

  it.each([
    ['/moved-guests', 'Guest 2'],
    ['/reused-guests', '2'],
  ])('don’t confuse numbered rows after a row was removed: %s', async (path, row) => {
    await open(path);
    const snapshot = await read();
    // One button gets its identity from the number in its row, the other from the number in its
    // own label.
    const [remove, cancel] = [find(snapshot, 'Remove', row), find(snapshot, 'Cancel guest 2')];
    // A fourth row at the end leaves guest 2 with the amount 20, so the button still works. With
    // `[20, 30]`, guest 2 is the one with 30: where elements move, the row of 20 has become guest
    // 1, and where they are reused, the second row has a new amount. The number alone would lead
    // to the wrong guest in both cases.
    await runInPage('change([10, 20, 30, 40])');
    expect(await click(remove)).toBe('');
    await runInPage('change([20, 30])');
    expect(await click(remove)).toBe('element_changed');
    expect(await click(cancel)).toBe('element_changed');
    expect(await click(find(await read(), 'Remove', row))).toBe('');
    await hears('20 30');
  });

  it('don’t use a button after the title above it has changed, unless a tool may have changed the title', async () => {
    await open('/customers');
    const remove = find(await read(), 'Delete');
    // The page itself goes from Ann to Bob here, without a tool. The agent can't know about it, so
    // its “Delete” must be refused.
    await runInPage('next.click()');
    expect(await click(remove)).toBe('element_changed');
    const snapshot = await read();
    // Now the tool clicks “Next”, which goes from Bob to Cid. A change after the agent's own click
    // is to be expected, so “Delete” from the same snapshot is accepted and applies to Cid.
    expect(await click(find(snapshot, 'Next'))).toBe('');
    expect(await click(find(snapshot, 'Delete'))).toBe('');
    await hears('Cid');
  });

  it('use a button although the heading above it or a time in its row changes all the time, after refusing it once', async () => {
    const times = ['10:30', '10:31', '10:32'];
    const use = async (
      name: string,
      row: string | undefined,
      change: (index: number) => string,
    ) => {
      // Makes the same kind of change twice, each time between a snapshot and a click. The first
      // click is refused; by the second, the text is known to change by itself and no longer
      // counts. Without this, a clock beside a button would make the button unusable for good.
      for (const [index, code] of ['element_changed', ''].entries()) {
        const button = find(await read(), name, row);
        await runInPage(change(index));
        expect(await click(button)).toBe(code);
      }
    };
    await open('/customers');
    // The heading goes from “Ann” to 10:30 and then to 10:31, which is what the accepted click
    // logs.
    await use('Delete', undefined, (index) => `heading.textContent = '${times[index]}'`);
    await hears('10:31');
    await open('/servers');
    await use('Stop', 'Visit', (index) => `change({ '${times[index]}': '${times[index + 1]}' })`);
    await hears('row 7');
  });

  it('don’t answer a question that is now about another item, in the same dialog or in a new one', async () => {
    await open('/question');
    let snapshot = await read();
    await runInPage(`reuse('Notes.txt')`);
    // The dialog and its button are the same elements, but the question is now about Notes.txt
    // instead of Plan.pdf.
    expect(await click(find(snapshot, 'Delete'))).toBe('element_changed');
    snapshot = await read();
    // “Refresh” does nothing on this page, but from now on a tool may have changed something. That
    // doesn't excuse another file name: the new dialog about Budget.xlsx is refused all the same,
    // and a fresh snapshot is needed.
    expect(await click(find(snapshot, 'Refresh'))).toBe('');
    await runInPage(`replace('Budget.xlsx')`);
    expect(await click(find(snapshot, 'Delete'))).toBe('element_changed');
    expect(await click(find(await read(), 'Delete'))).toBe('');
    await hears('Delete');

    // A new dialog with the same text may be about another item, unless a tool may have opened it.
    await open('/question');
    snapshot = await read();
    await runInPage(`replace('Plan.pdf')`);
    expect(await click(find(snapshot, 'Delete'))).toBe('element_changed');
    // The click on “Refresh” could have opened the new dialog as far as the tool can tell, and its
    // text equals that of the snapshot. This is the difference from the refusal just before, when
    // only the page had acted.
    expect(await click(find(snapshot, 'Refresh'))).toBe('');
    expect(await click(find(snapshot, 'Delete'))).toBe('');
    await hears('Delete');
  });

  it('find the button of a form after a new message has appeared above the form', async () => {
    await open('/messages');
    const send = find(await read(), 'Send');
    // The new text lands in the same section and the same block as the button. Unlike a changed
    // name in a row, it must not count as another item.
    await runInPage(`document.querySelector('ul').append('Is the build green?')`);
    expect(await click(send)).toBe('');
    await hears('General');
  });

  it('report an element as hidden or detached only if this is true, and not if other text in its row has changed', async () => {
    await open('/servers');
    const snapshot = await read();
    const visit = find(snapshot, 'Stop', 'Visit');
    await runInPage(`change({ '10:30': '11:30' })`);
    // A click on this button would be refused because its time has changed. Waiting is different:
    // the button is still there and enabled, so reporting it as hidden or detached would be
    // untrue.
    expect(await wait(visit, 'enabled')).toBe(true);
    for (const condition of ['hidden', 'detached']) {
      expect(await wait(visit, condition, 300)).toBe(false);
    }
    // Hides the button and then removes its whole row, to check both states one after the other;
    // the visit is in the last row of the table.
    await runInPage(`document.querySelector('tr:last-child button').hidden = true`);
    expect(await wait(visit, 'hidden')).toBe(true);
    await runInPage(`document.querySelector('tr:last-child').remove()`);
    expect(await wait(visit, 'detached')).toBe(true);
    // Draws the whole table again, with other values.
    await runInPage(`{
      const table = document.querySelector('tbody');
      table.innerHTML = table.innerHTML.replaceAll('10 %', '$12.50').replace('9:30', '9:45');
    }`);
    // The row of web-1 was created anew and has another value, but its name is the same, so it
    // doesn't count as detached. The call at 9:30 has become one at 9:45, which is another item,
    // so the old one does.
    expect(await wait(find(snapshot, 'Stop', 'web-1'), 'detached', 300)).toBe(false);
    expect(await wait(find(snapshot, 'Stop', 'Call at 9:30'), 'detached')).toBe(true);
    await runInPage(`document.querySelector('section button').textContent = 'Cleared'`);
    // The element still exists with the text “Cleared”, so the “Clear” button that the agent saw
    // can no longer be seen.
    expect(await wait(find(snapshot, 'Clear', 'mail'), 'hidden')).toBe(true);
  });

  it('wait for a new element that has the ID of an earlier one, even if it has another text', async () => {
    await open('/messages');
    await runInPage(`document.querySelector('button').id = 'month-button'`);
    const send = find(await read(), 'Send');
    // Replaces the button by another with the same ID but the text “Undo”. For waiting, the ID is
    // enough to accept it as the awaited element, even though the text has changed.
    await runInPage(
      `document.querySelector('#month-button').outerHTML = '<button id="month-button">Undo</button>'`,
    );
    expect(await wait(send, 'visible')).toBe(true);
  });

  it('report the button of a removed row as detached, and not as visible, if the list reuses it for another row', async () => {
    await open('/same');
    const remove = find(await read(), 'Delete', 'Bob Hill');
    expect(await click(remove)).toBe('');
    // Bob's button now belongs to Cid Hill, because the rows are filled by position. An agent that
    // waits for Bob's row to disappear must get its answer, although the element is still in the
    // page and visible.
    expect(await wait(remove, 'detached')).toBe(true);
    expect(await wait(remove, 'hidden')).toBe(true);
    expect(await wait(remove, 'visible', 300)).toBe(false);
  });
});

it('browser_click works on a page that undoes all scrolling', async () => {
  await open('/chart');
  // The button is visible from the beginning, 200 px down in a box of 300 px. Any attempt to
  // scroll the box is undone at once, so a tool that waits for its scrolling to take effect would
  // not get to click.
  expect(await call('browser_click', css('#chart button'))).toMatchObject({ clicked: true });
  await hears('zoomed');
});

it('browser_snapshot lists an open list first even if it has a single option', async () => {
  await open('/single-option');
  const { elements } = await read();
  // The option is the last element of the document, behind 80 buttons. It has to come right after
  // the first entry, or an agent would not see the open list in a shortened snapshot.
  expect(elements[1].description).toBe('Grace Hopper');
});

it('browser_snapshot names the checkboxes in a list after their items, but not a checkbox above the list', async () => {
  await open('/todos');
  const { elements } = await read();
  // The first checkbox stands above the list and gets no row, although the list beside it contains
  // “Buy milk” as its first text.
  expect(elements.map(({ row }: { row?: string }) => row || '')).toEqual([
    '',
    'Buy milk',
    'Call Ann',
  ]);
});

it('browser_snapshot lists each day of a calendar only once', async () => {
  await open('/primereact');
  const { elements } = await read('tbody');
  // Converts the descriptions to numbers: the label “08/1/2027” would give `NaN`, and a day listed
  // twice would make the array too long. It therefore checks the names, the number and the order
  // of the entries at once.
  const days = elements.map(({ description }: Record<string, string>) => Number(description));
  expect(days).toEqual(Array.from({ length: 31 }, (_, index) => index + 1));
});

it('browser_select_option waits for options that the page is still loading', async () => {
  await open('/dependent-lists');
  // `time` comes after the locator and replaces its limit of 30 seconds if a test passes a shorter
  // one.
  const select = (name: string, label: string, time = PATIENT) =>
    call('browser_select_option', { ...css(`[name=${name}]`), labels: [label], ...time });
  expect((await select('country', 'USA')).error.message).toBe('');
  // “Ohio” is added 500 ms after the country was chosen, so at the time of this call the list may
  // still contain just “Choose a state”.
  expect((await select('state', 'Ohio')).error.message).toBe('');
  await hears('country=USA state=Ohio');
  // Repeats the call if the page is too busy to respond within the time limit.
  await eventually(async () => {
    // This option will not appear, so the short limit ends the waiting, and the error then names
    // the similar option that has been loaded in the meantime.
    const { error } = await select('state', 'Ohoi', { timeout_ms: 500 });
    expect(error.message).toMatch(/^The list has no option "Ohoi"\. Similar options: "Ohio"/);
  });
});
