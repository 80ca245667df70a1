/*
 * Fills the city with the places people may ask for: a fixed table of landmarks, then shops,
 * hotels, schools and the like spread over the blocks, then bus stops along the larger roads.
 * findPlaces takes these steps in that order because each leans on the one before: landmark names
 * are reserved before other names are dealt out, and stops are called after places already found.
 * A block's fabric sets both how many places stand on it and of which kinds. The block step draws
 * from a single source of chance, so one extra draw shifts all that come after it.
 */
import {type Chance, chanceFrom} from './chance.ts';
import type {Fabric} from './geography.ts';
import {
  add,
  alongLine,
  area,
  around,
  at,
  distance,
  Grid,
  left,
  lineLength,
  type Spot,
  scale,
  spotAt,
  towards,
} from './plane.ts';
import {type Block, innerLand, type Plan} from './streets.ts';

export interface Place {
  /** In the numbering of map data: the last digit tells a point, a way or a relation. */
  id: number;
  name: string;
  class: string;
  subclass: string;
  /** A smaller rank is a more prominent place. */
  rank: number;
  spot: Spot;
  /** So large that somebody must say where to get off. */
  wide: boolean;
}

/** lng, lat, class, subclass, rank, name; a star marks a place too large for one stop, a number at the end is its mapped way. */
const LANDMARKS = `
24.74130 42.13455 railway station 1 Централна гара Пловдив
24.74300 42.17270 railway station 4 Гара Филипово
24.80350 42.13790 railway station 6 Гара Тракия
24.74500 42.13480 bus bus_station 2 Автогара Юг
24.73980 42.13180 bus bus_station 4 Автогара Родопи
24.75020 42.17080 bus bus_station 3 Автогара Север
24.84800 42.06980 aerodrome airport 1 Летище Пловдив*
24.75110 42.14690 museum theatre 1 Античен театър
24.74790 42.14760 attraction archaeological_site 2 Римски стадион
24.74980 42.14120 attraction archaeological_site 6 Римски форум
24.74990 42.14262 town_hall townhall 2 Община Пловдив
24.75270 42.15020 attraction attraction 2 Небет тепе
24.73755 42.14340 attraction attraction 2 Паметник Альоша
24.74450 42.14480 attraction attraction 4 Часовниковата кула
24.74838 42.14830 place_of_worship attraction 3 Джумая джамия
24.75215 42.14880 museum museum 2 Етнографски музей
24.75060 42.14800 museum museum 5 Балабанова къща
24.75155 42.14800 museum museum 6 Къща Хиндлиян
24.74630 42.15130 museum museum 4 Исторически музей
24.75010 42.15170 museum museum 7 Природонаучен музей
24.74680 42.14120 theatre theatre 4 Летен театър
24.74935 42.14475 theatre theatre 3 Драматичен театър
24.75030 42.14060 theatre theatre 5 Опера Пловдив
24.75150 42.14020 museum gallery 6 Градска художествена галерия
24.74480 42.14080 park park 1 Цар-Симеонова градина*
24.77150 42.13080 park park 2 Парк Лаута*
24.71100 42.14980 park park 2 Парк Отдих и култура*
24.73700 42.14480 park park 3 Бунарджик*
24.73130 42.13420 park park 3 Младежки хълм*
24.70000 42.15060 stadium sports_centre 2 Гребна база Пловдив*
24.77150 42.13830 stadium stadium 3 Стадион Христо Ботев*
24.76990 42.12870 stadium stadium 4 Стадион Локомотив*
24.71130 42.14640 stadium stadium 4 Стадион Пловдив*
24.72450 42.13790 stadium sports_centre 5 Зала Колодрума
24.75750 42.15750 attraction attraction 1 Международен панаир Пловдив*
24.71900 42.13540 hospital hospital 1 УМБАЛ Свети Георги*
24.72700 42.13880 college university 2 Медицински университет
24.74990 42.14020 college university 3 Пловдивски университет
24.72950 42.15060 college university 4 Университет по хранителни технологии
24.74520 42.13660 college university 5 Аграрен университет
24.76100 42.12980 hospital hospital 3 МБАЛ Пловдив
24.76540 42.14630 hospital hospital 4 МБАЛ Свети Мина
24.73550 42.16060 hospital hospital 5 МБАЛ Свети Панталеймон
24.72190 42.14140 shop mall 2 Мол Пловдив*
24.74010 42.13680 shop mall 3 Мол Марково тепе*
24.76200 42.14430 shop marketplace 4 Четвъртък пазар
24.74170 42.15050 shop marketplace 5 Събота пазар
24.75112 42.14116 lodging hotel 3 Хотел Тримонциум|414328883
24.74700 42.15580 lodging hotel 4 Хотел Марица
24.74240 42.13560 lodging hotel 8 Хотел Лайпциг
24.74940 42.14190 attraction attraction 3 Централен площад
24.74650 42.15070 attraction attraction 4 Площад Съединение
24.74830 42.14640 library library 6 Народна библиотека Иван Вазов
24.79150 42.13260 shop marketplace 5 Пазар Тракия
24.74330 42.12790 shop marketplace 6 Пазар Кючук Париж
24.79700 42.13640 shop mall 5 Търговски парк Тракия*`;

interface Kind {
  class: string;
  subclass: string;
  names: () => readonly string[];
  /**
   * The smallest and the largest rank for the kind; findPlaces draws one between them, leaning to
   * the larger.
   */
  rank: [number, number];
  /** How many of a thousand places are of this kind, by the ground they stand on. */
  share: Partial<Record<Fabric, number>>;
}

/**
 * Pairs every head with every tail, all tails of the first head before the second head: 'A|B' with
 * 'x|y' gives 'A x', 'A y', 'B x', 'B y'. The product is also the number of places a kind can have
 * at most, since a name is given out once.
 */
const mix = (first: string, second: string) =>
  first.split('|').flatMap(head => second.split('|').map(tail => `${head} ${tail}`));
/**
 * These lists are cut at the bars, so a bar at either end or two in a row would make an empty part
 * and a name that is only a head and a space.
 */
const WORDS =
  'Алена|Аметист|Арома|Атлас|Бела|Бисер|Боровете|Бриз|Валя|Вега|Верона|Виола|Витал|Галакси|Гурме|Делфин|Диана|Динамика|Домино|Еделвайс|Елит|Жасмин|Зарена|Звезда|Изида|Ирис|Искра|Калина|Камбаната|Капучино|Карамел|Кедър|Кристал|Лавандула|Лагуна|Ласка|Лотос|Лоза|Луна|Магнолия|Маслина|Мелодия|Мента|Мираж|Морска звезда|Неон|Нестинарка|Оазис|Орфей|Пауза|Пеперуда|Понеделник|Приятели|Рай|Ретро|Роза|Сапфир|Сезони|Синева|Слънце|Сова|Старото лозе|Тракийка|Трите липи|Тухлата|Фантазия|Феникс|Хармония|Чешмата|Черешата|Шоколад|Щастие|Яворите';
const HEALTH =
  'Ален|Билка|Валериан|Вита|Галена|Джулия|Евмолпия|Женшен|Здравец|Ива|Калия|Лайка|Липа|Мащерка|Мента|Невен|Панацея|Пулс|Риган|Розмарин|Салвия|Света Анна|Света Марина|Свети Врач|Синапис|Теменуга|Фармацея|Хигия|Цитрон|Шипка|Ясна';
const SAINTS =
  'Кирил и Методий|Климент Охридски|Паисий Хилендарски|Димитър Димов|Душо Хаджидеков|Райна Княгиня|Захари Стоянов|Никола Вапцаров|Любен Каравелов|Екзарх Антим I|Иван Вазов|Черноризец Храбър|Драган Манчов|Васил Левски|Алеко Константинов|Димчо Дебелянов|Пейо Яворов|Елин Пелин|Христо Груев|Петър Берон|Тодор Каблешков|Димитър Талев';

/**
 * The order counts: pickKind walks the list from the top and falls back on the first entry. A
 * fabric left out of a share weighs 0 there. The shares of a fabric need not add up to a thousand,
 * because pickKind divides by their real sum: those of centre make 853, so a cafe there has 190
 * chances in 853, about 22 in a hundred.
 */
const KINDS: Kind[] = [
  {
    class: 'cafe',
    subclass: 'cafe',
    names: () => mix('Кафе|Кафене|Сладкарница', WORDS),
    rank: [6, 40],
    share: {old: 160, lanes: 320, centre: 190, mixed: 150, panel: 140, houses: 90},
  },
  {
    class: 'restaurant',
    subclass: 'restaurant',
    names: () => mix('Ресторант|Механа|Бистро|Пицария', WORDS),
    rank: [5, 45],
    share: {old: 230, lanes: 420, centre: 210, mixed: 140, panel: 110, houses: 110, industry: 60},
  },
  {
    class: 'bakery',
    subclass: 'bakery',
    names: () => mix('Пекарна|Хлебарница|Баничарница', WORDS),
    rank: [14, 60],
    share: {lanes: 40, centre: 60, mixed: 70, panel: 70, houses: 80},
  },
  {
    class: 'pharmacy',
    subclass: 'pharmacy',
    // The two lists are joined with a bar of their own, so that the last word of one and the first
    // of the other stay apart.
    names: () => mix('Аптека', `${HEALTH}|${SAINTS}`),
    rank: [8, 50],
    share: {centre: 110, mixed: 130, panel: 130, houses: 90},
  },
  {
    class: 'shop',
    subclass: 'supermarket',
    names: () => mix('Супермаркет|Хранителен магазин|Минимаркет', WORDS),
    rank: [7, 60],
    share: {old: 30, centre: 90, mixed: 150, panel: 170, houses: 210, industry: 160},
  },
  {
    class: 'lodging',
    subclass: 'hotel',
    names: () => mix('Хотел|Бутиков хотел', WORDS),
    rank: [5, 30],
    share: {old: 90, lanes: 50, centre: 80, mixed: 40, panel: 15, houses: 20, industry: 60},
  },
  {
    class: 'lodging',
    subclass: 'hostel',
    names: () => mix('Хостел', WORDS),
    rank: [14, 40],
    share: {old: 70, lanes: 40, centre: 20},
  },
  {
    class: 'lodging',
    subclass: 'guest_house',
    names: () => mix('Къща за гости', WORDS),
    rank: [14, 50],
    share: {old: 120, centre: 12, houses: 25},
  },
  {
    class: 'museum',
    subclass: 'gallery',
    names: () => mix('Галерия', WORDS),
    rank: [9, 30],
    share: {old: 140, lanes: 90, centre: 16},
  },
  {
    class: 'school',
    subclass: 'school',
    // Three heads and 22 tails make 66 names, so there can be no more than 66 schools.
    names: () => mix('ОУ|СУ|НУ', SAINTS),
    rank: [4, 20],
    share: {centre: 30, mixed: 45, panel: 90, houses: 70},
  },
  {
    class: 'hospital',
    subclass: 'clinic',
    names: () =>
      mix(
        'Медицински център|ДКЦ',
        'Пловдив|Тримонциум|Пълдин|Филипопол|Хипократ|Живот|Света Екатерина|Свети Лука|Изгрев|Юг|Север|Евмолпия|Доверие|Надежда',
      ),
    rank: [6, 26],
    share: {centre: 5, mixed: 6, panel: 8, houses: 4},
  },
  {
    class: 'stadium',
    subclass: 'sports_centre',
    names: () =>
      mix(
        'Спортен център|Фитнес зала',
        'Атлет|Динамика|Тракия|Спартак|Ботев|Локомотив|Академик|Марица|Олимп|Сила|Финиш|Чемпион|Старт|Гладиатор|Форма|Скок',
      ),
    rank: [10, 40],
    share: {centre: 20, mixed: 30, panel: 36, houses: 24, industry: 70},
  },
  {
    class: 'library',
    subclass: 'library',
    names: () => mix('Читалище', SAINTS),
    rank: [9, 30],
    share: {old: 14, centre: 10, mixed: 10, panel: 12, houses: 40},
  },
];

/** How many places stand on a hectare. */
const DENSITY: Record<Fabric, number> = {
  old: 2.4,
  lanes: 7,
  centre: 2.7,
  mixed: 0.85,
  panel: 0.42,
  houses: 0.13,
  industry: 0.12,
};

/**
 * Returns landmarks first, then the places on blocks, then the stops. The register keeps the first
 * of several places with one name, so this order also decides which of them a search finds.
 */
export function findPlaces(plan: Plan): Place[] {
  const places: Place[] = LANDMARKS.trim()
    .split('\n')
    .map((row, i): Place => {
      // A row has to fit the whole pattern, with exactly one space between fields; only the name
      // may hold spaces, and it ends at a star, a bar or the end of the row. A row that does not
      // fit throws nothing: it becomes a place without a name, its rank and spot NaN.
      const [, lng, lat, kind = '', subclass = '', rank, name = '', wide, way] =
        /^(\S+) (\S+) (\S+) (\S+) (\d+) ([^*|]+)(\*?)\|?(\d*)$/.exec(row) ?? [];
      // The id ends in 2 for a mapped way and in 1 for a point: way 414328883 becomes 4143288832,
      // while a first row without a way would get 10000001. The row's index is part of the id, so
      // a row put in the middle renumbers the points below it, and one added at the end does not.
      return {
        id: way ? Number(way) * 10 + 2 : 10_000_001 + i * 10,
        name,
        class: kind,
        subclass,
        rank: Number(rank),
        spot: spotAt(Number(lng), Number(lat)),
        wide: Boolean(wide),
      };
    });
  // Shared by all kinds, so no place on a block repeats a landmark or another place on a block.
  const taken = new Set(places.map(place => place.name));
  const chance = chanceFrom('places');
  // Each kind's names are built and shuffled once, before any block is visited. This uses up
  // draws, so a word added to a list changes what is drawn for the blocks as well.
  const pools = new Map(KINDS.map(kind => [kind, [...kind.names()].sort(() => chance.next() - 0.5)]));

  for (const block of plan.blocks) {
    // Fewer than three corners enclose no ground. Such a block is passed over before anything is
    // drawn for it.
    const land = innerLand(block, 7);
    if (land.length < 3) continue;
    // Square metres to hectares, times the density, with villages at six tenths of it. 5,000 m² of
    // lanes expect 0.5 × 7 = 3.5 places. The area is signed, so the ring has to run anticlockwise
    // to give a count above zero.
    const expected = (area(land) / 10_000) * DENSITY[block.fabric] * (block.village ? 0.6 : 1);
    // A draw added before rounding down keeps the fraction alive: 3.5 gives 3 or 4 with even
    // draws, and a block expecting 0.2 gets a place about one time in five. Plain rounding would
    // leave all small blocks empty.
    const count = Math.floor(expected + chance.next());
    for (let i = 0; i < count; i++) {
      const kind = pickKind(block, chance);
      const name = pools.get(kind)?.find(each => !taken.has(each));
      // The kind has run out of names. The place is dropped and no other kind takes its turn, so a
      // block can end up with fewer than its count.
      if (!name) continue;
      taken.add(name);
      // Sides are picked by number and not by length, so a short side is as likely as a long one.
      // For the last side, at() wraps round to the first corner.
      const side = Math.floor(chance.next() * land.length);
      const [from, to] = [at(land, side), at(land, side + 1)];
      // On the side itself, kept off its ends so that places do not gather at the corners.
      const spot = add(from, scale(towards(from, to), distance(from, to) * chance.range(0.15, 0.85)));
      // A power below 1 lifts the draw and so makes prominent places rarer. For a cafe, ranked 6
      // to 40, a draw of 0.5 becomes about 0.62 and gives rank 27, where an even spread would give
      // 23.
      const rank = Math.round(kind.rank[0] + (kind.rank[1] - kind.rank[0]) * chance.next() ** 0.7);
      // The list already holds the landmarks and grows with each push, so its length gives every
      // place on a block a number of its own.
      places.push({
        id: 1_000_000_001 + places.length * 10,
        name,
        class: kind.class,
        subclass: kind.subclass,
        rank,
        spot,
        wide: false,
      });
    }
  }
  // The stops get the list before they are added to it, so no stop is named after another stop.
  return [...places, ...stops(plan, places)];
}

/**
 * Picks a kind by weight: a draw is stretched over the sum of the shares, and the kinds eat it up
 * in turn until it falls below zero. On industry the sum is 350, so a draw of 0.5 starts at 175;
 * restaurants leave 115, supermarkets take 160, and the supermarket is chosen.
 */
function pickKind(block: Block, chance: Chance): Kind {
  const shares = KINDS.map(kind => kind.share[block.fabric] ?? 0);
  let rest = chance.next() * shares.reduce((sum, share) => sum + share, 0);
  const index = shares.findIndex(share => {
    rest -= share;
    // Strictly below zero, so that a kind with no share here is not chosen even when the draw is
    // exactly 0.
    return rest < 0;
  });
  // Should no share bring the rest below zero, findIndex gives -1 and the first kind is used.
  return at(KINDS, Math.max(0, index));
}

/** Bus stops along the main roads, named after what is near, as they are in life. */
function stops(plan: Plan, places: readonly Place[]): Place[] {
  const found: Place[] = [];
  const near = new Grid<{name: string; spot: Spot; weight: number}>(300);
  // Weights are in metres, to be added to a distance. A landmark of rank 1 counts as 6 m further
  // off than it is, and a minor street as 70 m. So the landmark 150 m away (156) wins over a
  // street 90 m away (160).
  for (const place of places)
    if (place.rank < 9) near.put(around(place.spot, 0), {name: place.name, spot: place.spot, weight: place.rank * 6});
  // A minor street is known only by its first vertex, so it lends its name near that end and not
  // along its whole length.
  for (const way of plan.ways)
    if (way.kind === 'minor' && way.name)
      near.put(around(at(way.line, 0), 0), {name: way.name.replace(/^ул\. /, ''), spot: at(way.line, 0), weight: 70});

  const placed = new Grid<Spot>(200);
  const given = new Set<string>();
  for (const way of plan.ways) {
    // A way without a name fails the pattern too, so the name needs no check of its own.
    if (
      !['primary', 'secondary', 'tertiary'].includes(way.kind) ||
      way.brunnel ||
      !/^(бул|ул|Кар|Пещ|Асе|Кук|Ком|Бре)/.test(way.name)
    )
      continue;
    const length = lineLength(way.line);
    // The first stop comes 150 m in, the next ones 430 m apart, none in the last 60 m. A way of
    // 700 m is tried at 150 and 580; one of 210 m or less gets no stop.
    for (let along = 150; along < length - 60; along += 430) {
      const {spot, direction} = alongLine(way.line, along);
      // The grid answers by whole cells and can return stops further off, hence the exact distance
      // after it. It holds the stops of all ways, which keeps crossing roads from crowding one
      // junction.
      if (
        distance(spot, [0, 0]) > 7500 ||
        [...placed.near(around(spot, 200))].some(other => distance(other, spot) < 200)
      )
        continue;
      // No exact distance is checked here: whatever shares a cell with the box may lend its name,
      // even from somewhat beyond 380 m.
      const names = [...near.near(around(spot, 380))]
        .sort((a, b) => distance(a.spot, spot) + a.weight - distance(b.spot, spot) - b.weight)
        .map(each => each.name);
      // The best name not yet given, or else the best one again, so names can repeat along a road.
      const name = names.find(each => !given.has(each)) ?? names[0];
      if (!name) continue;
      given.add(name);
      placed.put(around(spot, 0), spot);
      for (const side of [-1, 1]) {
        // One stop on each kerb, 2 m beyond the road's edge and 22 m along from the middle: the
        // right one back, the left one ahead. On a road 10 m wide each stands 7 m from the centre
        // line, and the two are 44 m apart along it.
        const kerb = add(spot, add(scale(left(direction), side * (way.width / 2 + 2)), scale(direction, side * 22)));
        found.push({
          id: 2_000_000_001 + found.length * 10,
          name,
          class: 'bus',
          subclass: 'bus_stop',
          rank: 30,
          spot: kerb,
          wide: false,
        });
      }
    }
  }
  return found;
}
