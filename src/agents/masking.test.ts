import { expect, it } from 'vitest';
import { maskCmd } from './masking.ts';

// «…» marks what must be hidden.
it.each([
  "sshpass -p '«two words»' ssh -p 22 host",
  'SSHPASS -v -p«secret» ssh host\nmkdir -p out',
  'sshpass -e ssh host\nmkdir -p out',
  'bash -lc "sshpass -p \\"«two words»\\" ssh host"',
  'MYSQL_PWD=«abc» author = «me» NAME=shown MY_API-KEY_2=«abc» a=TOKEN=«b» run',
  'TOKEN="«it\'s a \\" quote»" SECRET=\'«line\nbreak»\' next',
  "PASSWORD='' CRED='«unclosed» word",
  `SECRET='«it'\\''s mine»' TOKEN='«it'"'"'s mine»' next; PWD='«a b'\\''cut short»`,
  'tool --token «abc» -pass=«abc» --api-key "«a b»" --tokens 5 --authority me',
  'curl -H Authorization: bearer «abc.def» url',
  'echo my_password: «abc» accessKey : "«a b»"',
  `curl -d '{"user":"ana","password": "«a b»","n":1}' url; curl -d "{\\"apiKey\\":\\"«abc»\\"}" url; x "{'token': '«abc»'}"`,
  'use «sk-abc123» «ghp_abcdef» «xoxb-12-345» «AKIA0123456789» task-abcdef sk-short SK-abcdef',
  ...['«sk-abc123»', '«ghp_abcdef»', '«xoxb-12-345»', '«AKIA0123456789»', 'apikey: «abc»', `«${'a'.repeat(40)}»`],
  `git show «${'a1'.repeat(20)}» ${'b'.repeat(39)}`,
  'curl -H "X-Api-Key: «abc»" -H Authorization: Basic «abc=» url',
  'psql "postgres://«me:a%40b»@db:5432/shop" && git clone https://«glpat-abcdefgh-12345678»@host/x.git',
  'redis-cli -u redis://«:abc»@host; mongosh mongodb+srv://«me:a#b@c»@host/x?y=z@w',
  'CLAVE_BD=«perro» contraseña=«abc» CONTRASENA=«abc» x; echo "usuario: ana, clave: «abc»"',
  'STRIPE_KEY=«abc» JWT_KEY="«perro»" license_key="«AB12-CD34»" session_key=«mysupersecretkey» x; bash -c "K_KEY=\\"«a1b2c3»\\" x"; curl "http://x/?key=«AIzaSyD1»"',
  `mysql -e "CREATE USER 'ana'@'%' IDENTIFIED WITH sha2 BY '«a b»'; SET PASSWORD FOR ana = PASSWORD('«abc»')"`,
  `psql -c "ALTER USER \\"ana\\" PASSWORD '«abc»'"; psql <<SQL\nCREATE ROLE ana\n  LOGIN PASSWORD '«abc»';\nSQL`,
  // Passwords as plain arguments.
  'mysql -u root -p«abc» shop; sudo /usr/bin/mysqldump -p«abc» x | mysql -p"«a b; c»" y',
  "mysql -u 'me' -e 'a; b | c' -p'«it'\\''s»' shop",
  'mysql -p«2024:abc» shop; mysql -p«erma» shop; mysql -p«erm-1» x; mysql -p«20:24-a» x; mongosh -p «1:2x»',
  'docker exec -i mysql mysql -p«abc» <in.sql 2>&1 && docker exec mysql curl -u «me:abc» url',
  // The container or the host is called like the program.
  'docker exec mysql sh -c "mysql -uroot -p«abc» x"; ssh mysql01 "echo \\"a\\" && mysqldump x -p«abc»"; ls -pa',
  'curl -d \'{"a":"curl x"}\' -u «me:abc» -H "a" url; mysql -e "select 1 from mysql where" -p«abc» -e "y"',
  "kubectl exec mongo-0 -- bash -c 'cd x; mongosh -u me -p «abc»'; docker run x/curl sh -c 'curl -s -u «me:abc» url'",
  'bash -lc "cd x && ssh host \'mysql -p«abc» -e \\"a b\\"\' && mkdir -pv y"',
  "# Don't do this\nmysql -p'«a b»' x\necho The users' file\nmysql -p'«a b»' x",
  'curl -H "a; b" -d \'{"a":"b && c"}\' \\\n  -u «me:abc» \\\n  "http://x/?a=1&b=2"',
  'curl -s 2>&1 -d "{\\"a\\":\\"b;c\\"}" -u «me:abc» url; mysql -e "select \\"a;b\\"" -p«abc»',
  'curl -u «me:abc» -x proxy --proxy-user "«me:a b»" url; curl -U «me:abc» -x proxy --user=«me:def» url',
  'curl -sSu "«me:a b»" url; curl -u«key:» url; curl --user=«me:abc» url; curl --proxy-user «me:abc» url',
  "redis-cli -h host -a '«abc»' ping; mongosh -u me -p «abc» --host x; mongodump -p --db x",
  'docker login -u me -p «abc» host; echo «"a | b"» | sudo -S ls; bash -c "cd x && echo «abc» | sudo -kS ls"',
  "echo «'abc'» | docker login -u me --password-stdin; echo «root:abc» | sudo chpasswd; echo «abc» | gh secret set X",
  'sudo -S apt update <<< "«abc»"; docker login -u me --password-stdin <<<«abc» ; chpasswd <<EOF\n«root:abc»\nEOF',
  'openssl enc -k «abc» -in a; openssl pkcs12 -passout pass:«abc» -out b; ssh-keygen -N "«a b»" -f id; keytool -storepass «abc»',
  'gh secret set STRIPE --body "«abc»" --repo me/x; gh auth login --with-token <<< «ghp_abcdef»',
])('masks %j', (marked) => {
  expect(maskCmd(marked.replace(/[«»]/g, ''))).toBe(marked.replace(/«[^»]*»/g, '••••••'));
});

it.each([
  'mkdir -p src && mkdir -pv src/a && cp -a x y && ls -a',
  'git commit -a -m "redis-cli -a" && git add -p x',
  'docker run -d --name mongo -p 27017:27017 -v /srv/mongo:/data/mongo -u 1000:1000 -p 80:80 mongo:7',
  'docker run --name mysql -p3306:3306 mysql:8; find /var/lib/mysql -name "mysql*" -print0; find mongo -prune -o -print',
  'docker run --name mongo -p 27017-27019:27017-27019 mongo; find /etc/mysql -printf "%f"',
  'docker compose -p shop up -d mysql && docker login && docker ps -a',
  'ssh -p 22 host "ls -a"; sudo -u postgres psql -p 5433; python -u x.py',
  'curl -s -XPUT url; curl -sXPUT url -oout.txt; docker run --name mysql -p3306:3306/tcp mysql; bash -c "find mongo -print"',
  'curl -fsSL "http://x/?a=1&b=2" | sort -u a:b; curl url && docker run -u 1000:1000 x',
  'mysql -u root -p shop; mysql -P 3306 shop; mysql -P3306 shop; bash -c "mysql -p" && mkdir -pv x',
  'ps aux | grep mysql -a; redis-cli ping; cp -a x y; mongosh --port 27017',
  'git clone git@host:me/x.git; git clone ssh://git@host:22/x.git; git clone https://ana@host/x.git',
  'open http://localhost:3000/@vite/client "http://localhost:3000/?mail=a@b" https://host/npm/vue@3/x.js',
  `curl -d '{"password":"","token":true}' url; jq '{"token": .id}'; grep '"password":' x`,
  `curl -d '{"url":"http://localhost:3000","mail":"ana@x.com"}' url`,
  "grep -rn token 'src/app'; grep -rn password 'src'; python seo.py palabra_clave=zapatos sort_key=name partition_key=5",
  'SORT_KEY=created_at_2 CACHE_KEY=v3 TLS_KEY=/etc/ssl/server.pem STRIPE_KEY="$MINE" make; python -c "print(sorted(d, key=len))"; sort --key=2,2 a',
  `psql -c "create table users (password text default 'x')"; psql -c "select password from users where mail = 'a@x.com'"`,
  'openssl req -new -key server.key -out a; ssh-keygen -N "" -f id; gh auth login --with-token < t; gh pr create --body "#1"',
  'echo hi | sudo tee /etc/x; echo hi; sudo -S ls; grep -rn "Authorization:" src "x"',
])('leaves %j readable', (command) => {
  expect(maskCmd(command)).toBe(command);
});

it.each([
  'sshpass ',
  'token',
  'a',
  'api-',
  'api-key',
  ' ',
  '-',
  '=',
  'token=\\"',
  "pwd='a ",
  'xoxb-',
  'Authorization:',
  'clave',
  'key=a1',
  'set password ',
])('gets through megabytes of %j', (piece) => {
  const flood = piece.repeat(2_000_000 / piece.length);
  for (const lead of ['pwd ', '--token', 'token="', 'sk-']) expect(maskCmd(`${lead}${flood}_`)).toBeTruthy();
});

it.each(['sudo -S <<', 'openssl -k', 'curl -u ', '-p\\\\\\"', '("\'`', '://a:@', 'echo a|sudo -S '])(
  'reads megabytes of %j once',
  (piece) => {
    expect(maskCmd(`mysql ${piece.repeat(2_000_000 / piece.length)}`)).toBeTruthy();
  },
);
