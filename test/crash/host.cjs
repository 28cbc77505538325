// Plays a list of acts in one process, because starting a process takes longer than an act. Each act has modules of its
// own, as after a start of the application.
const { readFileSync } = require('node:fs');

const [, , program, plan] = process.argv;

async function playAll() {
  for (const order of JSON.parse(readFileSync(plan, 'utf8'))) {
    delete require.cache[program];
    await require(program).play(order);
  }
  process.exit(0);
}

playAll();
