/*
 * Turns whole Bulgarian texts with variable parts into English by trying an ordered table of
 * patterns. The translator calls in when its dictionary has no entry, and passes itself along, so
 * a rule can send a captured part back through dictionary and table. Rules that do so also consume
 * some fixed text, so the part is shorter than the whole and the recursion ends. Where nothing
 * fits, null tells the translator to keep the original. Planned pickup times inside a sentence
 * take a separate path through a date formatter.
 */
import {whenNeeded} from '../../shared/when-needed.ts';

/** Puts a whole text into English; what it does not know comes back as it is. */
export type Translate = (text: string) => string;

/**
 * The captured groups arrive as `parts` in the order of their brackets, so a new capturing group
 * shifts every parameter after it; `(?:…)` groups without shifting. A group that took no part in
 * the match arrives as undefined although the type says string, which is why the rule for "След 5
 * мин." gives `about` a default. Builders that name the first parameter `_` insert their parts as
 * written.
 */
type Rule = [form: RegExp, english: (translate: Translate, ...parts: string[]) => string];

/**
 * English for texts that carry numbers, times, names or places. The first form that matches the whole text decides,
 * so a text with a tail ("· 120 м") is split before its head is looked at, and approximate figures come before plain
 * ones. Parts that are not translated stay as written: names, streets, plates.
 */
const RULES: Rule[] = [
  [/^(.+) · пристигане ≈ (\d{1,2}:\d\d)$/, (t, place, time) => `${t(place)} · arriving ≈ ${time}`],
  [/^(.+) · (\d+) м$/, (t, place, metres) => `${t(place)} · ${metres} m`],
  [/^(.+) · ваучер …(.+)$/, (t, payer, ending) => `${t(payer)} · voucher …${ending}`],
  [/^(.+) · отвори$/, (t, what) => `${t(what)} · open`],
  [/^(.+) · не е свързан$/, (t, what) => `${t(what)} · not connected`],
  [/^(.+) · недостъпен$/, (t, what) => `${t(what)} · unavailable`],
  [/^(.+) · детайли за пътуването$/, (t, what) => `${t(what)} · trip details`],
  [/^Покажи маршрута до (.+)$/, (t, place) => `Show the route to ${t(place)}`],
  [/^(?:Близо|Точка) до (.+)$/, (_, place) => `Near ${place}`],
  [/^Пристигане след (.+)$/, (t, duration) => `Arriving in ${t(duration)}`],
  [/^Чака те от (.+)$/, (_, duration) => `Waiting for ${duration}`],
  [/^Курс № ?(\d+) · (.+)$/, (t, id, rest) => `Ride no. ${id} · ${t(rest)}`],
  [/^(?:Пътуване|Курс) № ?(.+)$/, (_, id) => `Ride no. ${id}`],
  [/^Редактирай спирка (\d+)(.*)$/, (_, stop, place) => `Edit stop ${stop}${place}`],
  [/^Премахни спирка (\d+)$/, (_, stop) => `Remove stop ${stop}`],
  [/^Премахни картата с последни цифри (\d+)$/, (_, digits) => `Remove card ending in ${digits}`],
  [/^≈ (\d+) м$/, (_, metres) => `≈ ${metres} m`],
  [/^≈ (\d+),(\d+) км$/, (_, whole, tenths) => `≈ ${whole}.${tenths} km`],
  [/^≈ (\d+) мин$/, (_, minutes) => `≈ ${minutes} min`],
  [/^\+(\d+) мин$/, (_, minutes) => `+${minutes} min`],
  [/^(\d+),(\d+) км$/, (_, whole, tenths) => `${whole}.${tenths} km`],
  [/^([\d., ]+) км$/, (_, distance) => `${distance} km`],
  [/^(\d+) м$/, (_, metres) => `${metres} m`],
  [/^(\d+) мин$/, (_, minutes) => `${minutes} min`],
  [/^Кодът е валиден още (.+) мин$/, (_, minutes) => `Code expires in ${minutes} min`],
  [/^Изпрати отново след (.+) сек$/, (_, seconds) => `Resend in ${seconds} sec`],
  [/^Здравей, (.+)!$/, (_, name) => `Hello, ${name}!`],
  [/^Свободни коли наблизо: (\d+)$/, (_, cars) => `Cars available nearby: ${cars}`],
  [/^(\d+) свободни коли наблизо$/, (_, cars) => `${cars} available nearby`],
  [/^След (≈ )?(\d+) мин\.?$/, (_, about = '', minutes) => `In ${about}${minutes} min`],
  [/^След (\d+) сек\.?$/, (_, seconds) => `In ${seconds} sec`],
  [/^Потвърди (\d.*)$/, (_, time) => `Confirm ${time}`],
  [/^Вкл\. повикване (.+)$/, (_, fee) => `Includes call fee ${fee}`],
  [/^(\d+) м от адреса$/, (_, metres) => `${metres} m from the address`],
  [
    /^Посочи входа на „(.+)“, където ще чакаш\.$/,
    (_, place) => `Select the entrance to “${place}” where you will be waiting.`,
  ],
  [
    /^Маршрутът е (\d+) м, а най-краткият курс през приложението е (\d+) м\.$/,
    (_, route, shortest) => `This route is ${route} m. The shortest ride you can book in the app is ${shortest} m.`,
  ],
  [
    /^Вземането и дестинацията са на едно място\. Най-краткият курс през приложението е (\d+) м\.$/,
    (_, shortest) =>
      `Pickup and destination are the same place. The shortest ride you can book in the app is ${shortest} m.`,
  ],
  [/^Илюстрация: (.+?)\. (.+)$/, (t, label, text) => `Illustration: ${t(label)}. ${t(text)}`],
  [/^Илюстрация на автомобила\. (.+)$/, (t, text) => `Car illustration. ${t(text)}`],
  [/^Такси (\d+)$/, (_, taxi) => `Taxi ${taxi}`],
  [/^Такси (\d+) · (.+)$/, (_, taxi, car) => `Taxi ${taxi} · ${car}`],
  [
    /^(\d+(?:[.,]\d+)?) \/ 5 · (\d+) оценк[аи]$/,
    (_, score, ratings) => `${score} / 5 · ${ratings} ${ratings === '1' ? 'rating' : 'ratings'}`,
  ],
  [/^Около (\d{1,2}:\d\d)$/, (_, time) => `About ${time}`],
  [/^Безплатно изчакване до (\d+) мин\.$/, (_, minutes) => `Free waiting up to ${minutes} min.`],
  [/^· изчаква до (\d+) мин$/, (_, minutes) => `· waits up to ${minutes} min`],
  [/^(.+)\. Източници и лицензи на картата$/, (t, owners) => `${t(owners)}. Map sources and licences`],
  [/^Дестинацията е променена\. Нова прогноза ≈ (.+)$/, (_, price) => `Destination updated. New estimate ≈ ${price}`],
  [
    /^Планирана поръчка приета — Ще търсим кола около (.+)\.$/,
    (_, time) => `Scheduled ride booked — we will look for a car around ${englishDayTime(time)}.`,
  ],
  [/^Сигнал за курс № ?(.+)$/, (_, id) => `Report for ride no. ${id}`],
  [/^Острелно такси (.+)$/, (_, model) => `Ostrelno taxi ${model}`],
  [
    /^Пристигане около (\d{1,2}:\d\d) · Запазена до (\d{1,2}:\d\d)$/,
    (_, arrival, until) => `Arriving about ${arrival} · Held until ${until}`,
  ],
  [/^Запазена до (\d{1,2}:\d\d)$/, (_, until) => `Held until ${until}`],
  [
    /^Линкът показва текущия маршрут на хората, на които го изпратиш\. Валиден е до (.+)\. При приключване точният маршрут се скрива\.$/,
    (_, until) =>
      `The link shows the current route to the people you send it to. It works until ${until}. The exact route is hidden when the ride ends.`,
  ],
  [/^ПИН при качване (\S+)$/, (_, pin) => `Pickup PIN ${pin}`],
  [/^Такси № ?(\d+)$/, (_, taxi) => `Taxi ${taxi}`],
  [/^Потърси № ?(.+) върху таксито\.$/, (_, taxi) => `Look for №${taxi} on the taxi.`],
  [
    /^По права линия · твоята точност ±(\d+) м(?:( · автомобил ±)(\d+) м|( · точността на автомобила е неизвестна))?$/,
    (_, own, known, car, unknown) => {
      // At most one of the two optional endings can match, and the groups of the other are then
      // undefined. "±12 м · автомобил ±8 м" sets `known` and `car`, which gives " · car ±8 m"; the
      // ending about unknown accuracy sets `unknown` alone. With neither, the tail is empty.
      const tail = known ? ` · car ±${car} m` : unknown ? ' · car accuracy unknown' : '';
      // The tail brings its own " · ", so a text without one ends cleanly after the passenger's
      // accuracy.
      return `Straight line · your accuracy ±${own} m${tail}`;
    },
  ],
  [/^≈ (.+) пеша до входа$/, (t, distance) => `≈ ${t(distance)} walk to the entrance`],
  [/^(\d+(?:,\d+)? к?м) с кола$/, (t, distance) => `${t(distance)} by car`],
  [/^Спирка (\d+)$/, (_, stop) => `Stop ${stop}`],
  [/^Нов код след (\d+) сек$/, (_, seconds) => `New code in ${seconds} sec`],
  [/^Последните адреси не се заредиха: (.+)$/, (t, reason) => `Recent addresses did not load: ${t(reason)}`],
  [/^Свободни (.+) · (.+)$/, (_, amount, period) => `Available ${amount} · ${period}`],
  [/^Шофьорът: (.+)$/, (_, words) => `Driver: ${words}`],
  [/^Картата (.+) •••• (\d+) е запазена\.$/, (_, brand, digits) => `Card ${brand} •••• ${digits} saved.`],
  [/^(Избрано|Избери): (.+)$/, (_, verb, what) => `${verb === 'Избрано' ? 'Selected' : 'Choose'}: ${what}`],
  [/^Грешка (\d+)$/, (_, status) => `Error ${status}`],
  [/^Към (.+)$/, (_, place) => `To ${place}`],
  [/^Автомобилът е на (.+)$/, (t, side) => `Your car is to the ${t(side)}`],
  [/^Оценка (\d)\/5$/, (_, score) => `Rating ${score}/5`],
  [/^(\d+(?:–\d+)?) от (\d+)$/, (_, shown, all) => `${shown} of ${all}`],
  [/^(\d+(?:[.,]\d+)?) лв\.$/, (_, amount) => `${amount} BGN`],
  [/^(.+) Дестинацията остава без промяна\.$/, (t, reason) => `${t(reason)} The destination stays the same.`],
  [/^(.+) временно е недостъпен\.$/, (t, what) => `${t(what)} is temporarily unavailable.`],
  [/^Синтетична проверка · код (\d+)$/, (_, code) => `Synthetic check · code ${code}`],
  [/^Демо режим — вашият код е: (.+)$/, (_, code) => `Demo mode — your code is: ${code}`],
  [/^Картовият доставчик отказа заявка \((.+)\)\.$/, (_, status) => `The map provider refused a request (${status}).`],
  [
    /^(.+) Показваме координати и реалните оперативни позиции\.$/,
    (t, reason) => `${t(reason)} Showing coordinates and live positions.`,
  ],
  [
    /^(.+) · начислени (.+) · резервирани (.+)\. При поръчка се запазва горната прогнозна сума\. При приключване се отчита сумата по апарата; банково плащане не се потвърждава тук\.$/,
    (_, month, charged, reserved) =>
      `${month} · ${charged} charged · ${reserved} reserved. When you order, the estimate above is reserved. When the ride ends, the metered fare is charged; bank payments aren’t confirmed here.`,
  ],
  // a notification's title and its words, then lines that put several facts side by side
  [/^(.+?) — (.+)$/, (t, title, words) => `${t(title)} — ${t(words)}`],
  [/^(.+) · (.+)$/, (t, first, last) => `${t(first)} · ${t(last)}`],
];

/** The English of a text with its white space already in order, or null when no form fits. */
export function englishByRule(text: string, translate: Translate): string | null {
  // Position in the table is priority. "Курс №482 · Разглежда се" has to meet the form with a
  // separate rest before the plain ride form, which would take "482 · Разглежда се" as the number
  // and leave the status in Bulgarian. The two general splits at " — " and " · " stand last
  // because they would otherwise take texts that have a form of their own.
  for (const [form, english] of RULES) {
    // The forms carry no `g` or `y` flag, so `exec` starts at the beginning of the text each time.
    // With such a flag, a shared pattern would remember its position from one text to the next.
    const match = form.exec(text);
    // The first element of a match is the whole text, so it is dropped and the builder gets just
    // the groups: "482" and "Разглежда се" for the example above. The first match is final, even
    // if a part inside it finds no English and stays Bulgarian.
    if (match) return english(translate, ...match.slice(1));
  }
  // Null rather than the text itself, because `text` here has its white space folded. The
  // translator still holds the original and returns that one, with its line breaks and spacing
  // intact.
  return null;
}

/**
 * UTC here has to agree with `Date.UTC` in `englishDayTime`: the figures are wall-clock time to be
 * shown as they are, and formatting in the device's zone would shift the hour and sometimes the
 * day. The h23 cycle writes midnight as 00.
 */
const dayTime = whenNeeded(
  () =>
    new Intl.DateTimeFormat('en-GB', {
      day: 'numeric',
      month: 'short',
      hour: '2-digit',
      minute: '2-digit',
      hourCycle: 'h23',
      timeZone: 'UTC',
    }),
);

/** "7.3, 9:05", as the service writes a planned pickup, becomes "7 Mar, 09:05"; any other text stays as it is. */
export function englishDayTime(text: string): string {
  // The form is strict: one space after the comma, two digits for the minutes, no year and no
  // seconds.
  const parts = /^(\d{1,2})\.(\d{1,2}), (\d{1,2}):(\d\d)$/.exec(text);
  // This lets wording other than a time pass into the sentence, so "около обяд" keeps "обяд".
  if (!parts) return text;
  // A match fills all four groups, so the zeros are there for the type checker and do not show up
  // in a result. `Number` drops leading zeros, and the formatter puts them back for hours and
  // minutes.
  const [day = 0, month = 0, hour = 0, minute = 0] = parts.slice(1).map(Number);
  // `Date.UTC` counts months from 0, hence the minus one: "7.3, 9:05" becomes (2000, 2, 7, 9, 5)
  // and reads "7 Mar, 09:05". A day past the end of its month rolls into the next one, so 31.4
  // reads as 1 May. The formatter does not print the year.
  return dayTime().format(Date.UTC(2000, month - 1, day, hour, minute)); // a leap year, since the text names none
}
