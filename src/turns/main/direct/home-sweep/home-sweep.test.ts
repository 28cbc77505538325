import { describe, expect, it } from 'vitest';
import { barreLaCarpetaPersonal } from './index.ts';

const HOME = '/Users/ana';
const PROJECT = '/Users/ana/code/shop';

describe('the guard against sweeping the home folder', () => {
  /** The command, its folder, and the offending part when that is not all of it. */
  it.each<[string, string?, string?]>([
    ['find ~'],
    ['find ~/ -maxdepth 2'],
    ['find ~ana -maxdepth 10'],
    ['find "$HOME" -name x'],
    // biome-ignore lint/suspicious/noTemplateCurlyInString: a shell's variable
    ['du -sh ${HOME}/*'],
    ['du -sh /*'],
    ['du -d 1 ~'],
    ['tree /Users'],
    ['tree ../..'],
    ['tree ../../../../../Users/./ana//'],
    ['/usr/bin/find -L ~'],
    ['grep -r -n todo ~'],
    ['grep --recursive -e todo ~'],
    ['ls -laR ~'],
    ['tar czf all.tgz ~'],
    ['rg todo', HOME],
    ['du', ''],
    ['sudo -u root find /'],
    ['LANG=C nice -n 5 env -i find ~'],
    ['(find ~)'],
    ['echo -maxdepth 0; find ~', PROJECT, 'find ~'],
    ['echo "a" | du ~ & wait', PROJECT, 'du ~'],
    ['cd ~ && find .', PROJECT, 'find .'],
    ['cd\ndu', PROJECT, 'du'],
    ['cd ..; cd ..; du', PROJECT, 'du'],
    ['cd /tmp || cd ~; find .', PROJECT, 'find .'],
    ['false || cd /tmp; find', HOME, 'find'],
    ['cd ~/a || cd /x/y/z; du ..', PROJECT, 'du ..'],
    ['sh -c "find ~"', PROJECT, 'find ~'],
    ["bash -lc 'grep -r todo ~'", PROJECT, 'grep -r todo ~'],
    ['cd ~; sudo -n zsh -c "true; du"', PROJECT, 'du'],
    ['echo "$(find ~)"', PROJECT, 'find ~'],
    ['echo `sh -c "du ~"`', PROJECT, 'du ~'],
    ['sh sh sh find ~', PROJECT, 'find ~'],
    [` find ~ -name ${'x'.repeat(90)}`, PROJECT, `find ~ -name ${'x'.repeat(67)}`],
  ])('stops %j', (command, base = PROJECT, part = command) => {
    expect(barreLaCarpetaPersonal(command, base, HOME)).toBe(part);
  });

  it.each<[string, string?]>([
    [''],
    ['find .'],
    ['find ~/code ~bob ~/../bob /Users/anabel /tmp/ana'],
    ['find ~ -maxdepth 1'],
    ['(find ~ -maxdepth 00)'],
    ['sh -c "find ~ -maxdepth 1"'],
    ['tree -L1 ~'],
    ['rg --max-depth=1 todo ~'],
    ['find . -path /'],
    ['grep todo ~'],
    ['grep -r -n / ~/code'],
    ['ls -lr ~'],
    ['cp notes.md ~'],
    ['rg -e todo code', HOME],
    ['find "" {}', HOME],
    ['du', '/Users'],
    ['cd /tmp && find .', HOME],
    ['false; cd /tmp; find', HOME],
    ['echo a\\; find ~'],
    ['echo "a; find ~" \'b | du ~\''],
    ['git ls ~ -R'],
    ['constructor ~; __proto__ ~'],
    ['sh sh sh sh find ~'],
  ])('lets %j run', (command, base = PROJECT) => {
    expect(barreLaCarpetaPersonal(command, base, HOME)).toBe('');
  });

  it.each([
    ['cd a;', ''],
    ['||cd a', ''],
    ['||cd a;du a/..', ''],
    ['-x ', 'sudo '],
    ['b/../', `du ${'a'.repeat(200_000)}/`],
    ['a ', `cd ${'a/'.repeat(200_000)}; du `],
    ['$(', ''],
    ['0', 'tree -L'],
  ])('finds a sweep behind a megabyte of %j', (unit, head) => {
    const command = `${head}${unit.repeat(1e6 / unit.length)}x\nfind ~`;
    expect(barreLaCarpetaPersonal(command, PROJECT, HOME)).toBe('find ~');
  });
});
