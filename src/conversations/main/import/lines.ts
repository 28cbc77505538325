import { yieldToLoop } from '../../../base/main/loop.ts';

const NEWLINE = 0x0a;

/** The lines of a long text, with a pause for the main loop after each chunk. A chunk may end inside a character. */
export async function* linesOf(chunks: AsyncIterable<Buffer>): AsyncGenerator<string> {
  let begun: Buffer[] = [];
  for await (const chunk of chunks) {
    let start = 0;
    for (let end = chunk.indexOf(NEWLINE); end >= 0; end = chunk.indexOf(NEWLINE, start)) {
      const line = Buffer.concat([...begun, chunk.subarray(start, end)]).toString('utf8');
      begun = [];
      start = end + 1;
      yield line;
    }
    begun.push(chunk.subarray(start));
    await yieldToLoop();
  }
  yield Buffer.concat(begun).toString('utf8');
}
