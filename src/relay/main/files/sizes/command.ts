// What measures a folder: a program of the system, at the lowest priority. It gets the folder as its last argument and
// prints a record for each folder in it, after those of everything inside: bytes, a tab, the path, a NUL. It ends with 1
// when something could not be read.

const NICE = ['/usr/bin/nice', '-n', '19'];

/** The `du` of macOS knows neither bytes nor NULs. */
const WALKER = `
use strict;
my ($root) = @ARGV;
my ($partial, %seen) = 0;
my @top = lstat $root;
exit 2 unless @top && -d _;

sub measure {
  my ($folder, $blocks) = @_;
  my $size = $blocks * 512;
  if (opendir my $handle, $folder) {
    my @names = grep { $_ ne '.' && $_ ne '..' } readdir $handle;
    closedir $handle;
    for my $name (@names) {
      my $path = "$folder/$name";
      my ($device, $inode, $links, $blocks) = (lstat $path)[0, 1, 3, 12];
      if (!defined $device) { $partial = 1 }
      elsif ($device != $top[0]) { next }
      elsif (-d _) { $size += measure($path, $blocks) }
      elsif ($links < 2 || !$seen{$inode}++) { $size += $blocks * 512 }
    }
  } else { $partial = 1 }
  print "$size\\t$folder\\0";
  return $size;
}

measure($root, $top[12]);
exit $partial;
`;

export const TAM_CMD = (platform: NodeJS.Platform): string[] =>
  platform === 'darwin'
    ? [...NICE, '/usr/bin/perl', '-e', WALKER]
    : [...NICE, '/usr/bin/ionice', '-c3', '/usr/bin/du', '-x', '-0', '-B1', '--'];
