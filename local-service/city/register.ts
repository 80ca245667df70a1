/*
 * Answers two questions: which spots fit some typed words, and what address a spot has.
 * createRegister first gathers the ways into streets and measures them, then builds one list of
 * entries for streets, places and towns, and returns functions that work on these. House numbers
 * are not stored but reckoned from the metres along a street, so house and addressAt must stay
 * each other's inverse. A search compares spellings that wordsOf has levelled on both sides, and
 * builds results only for the best matches.
 */
import type {FoundPlace, Point} from './city.ts';
import {DISTRICTS, VILLAGES} from './geography.ts';
import type {Place} from './places.ts';
import {
  add,
  alongLine,
  around,
  at,
  boxOf,
  cross,
  distance,
  Grid,
  left,
  lineLength,
  minus,
  nearestOn,
  type Spot,
  scale,
  spotAt,
  towards,
} from './plane.ts';
import {pointOf, type Roads, spotOf} from './roads.ts';
import type {Way} from './streets.ts';

/**
 * Read by both house and addressAt; another value renumbers every house.
 */
const PLOT = 15; // m of street for each house number on one side

/** All pieces of one street in one town. */
interface Street {
  name: string;
  town: string;
  /**
   * Here `from` is the length of all pieces before this one, so metres run on through the street
   * even where its pieces do not touch.
   */
  pieces: {way: Way; from: number; length: number}[];
  length: number;
}

interface Entry {
  words: string[];
  /** A smaller weight comes first among equally good matches. */
  weight: number;
  /** Outside the city's own register: only for those who ask to look further. */
  far: boolean;
  /**
   * Called only when a search picks the entry. Null means that the street has no such house.
   */
  result: (house: string | null) => FoundPlace | null;
  takesHouse: boolean;
}

interface Options {
  ways: readonly Way[];
  places: readonly Place[];
  roads: Roads;
  townOf: (spot: Spot) => string;
  served: (spot: Spot) => boolean;
}

/** Streets, houses and places by name, and names by place. */
export function createRegister({ways, places, roads, townOf, served}: Options) {
  const streets = new Map<string, Street>();
  // Holds one item for each segment, so that a long slanting way does not fill every cell of its
  // box.
  const pieces = new Grid<{street: Street; way: Way; from: number}>(120);
  for (const way of ways) {
    if (!way.name || way.brunnel === 'tunnel') continue;
    const length = lineLength(way.line);
    // The middle of a way decides its town. A street running through two towns becomes two
    // streets, each numbered from 1.
    const town = townOf(alongLine(way.line, length / 2).spot);
    const key = `${town}|${way.name}`;
    const street = streets.get(key) ?? {name: way.name, town, pieces: [], length: 0};
    streets.set(key, street);
    // Pieces follow the order of `ways`, and so do the house numbers. The length may grow only
    // after the piece and its segments have noted the old one as their start.
    street.pieces.push({way, from: street.length, length});
    for (let i = 1; i < way.line.length; i++)
      pieces.put(boxOf([at(way.line, i - 1), at(way.line, i)]), {street, way, from: street.length});
    street.length += length;
  }
  const landmarks = places.filter(place => place.rank < 8 && place.subclass !== 'bus_stop');

  const inTown = (street: Street, text: string) => (street.town ? `${street.town}, ${text}` : text);

  // Numbers 1 and 2 face each other at 7.5 m, 3 and 4 at 22.5 m; number 7 lies (3 + 0.5) × 15 =
  // 52.5 m along. Odd ones are on the left of the way's direction. A number beyond the street's
  // end, below 1 or NaN gives null.
  function house(street: Street, number: number): Spot | null {
    const along = (Math.floor((number - 1) / 2) + 0.5) * PLOT;
    const piece = street.pieces.find(({from, length}) => along >= from && along < from + length);
    if (number < 1 || !piece) return null;
    const {spot, direction} = alongLine(piece.way.line, along - piece.from);
    const side = number % 2 ? 1 : -1;
    return add(spot, scale(left(direction), side * (piece.way.width / 2 + 2)));
  }

  function addressAt(spot: Spot, withHouse: boolean, reach = 70): string | null {
    let best: {street: Street; way: Way; from: number} | null = null;
    let nearest = reach;
    for (const piece of pieces.near(around(spot, reach))) {
      // Measured from the road's edge, so a wide road is not at a disadvantage; the value is
      // negative for a spot on the road itself.
      const off = nearestOn(piece.way.line, spot).distance - piece.way.width / 2;
      if (off >= nearest) continue;
      nearest = off;
      best = piece;
    }
    if (!best) return null;
    // On a bridge the name alone is given, though its metres still count for the numbers behind
    // it.
    if (!withHouse || best.way.brunnel) return inTown(best.street, best.street.name);
    const {along, segment} = nearestOn(best.way.line, spot);
    const [a, b] = [at(best.way.line, segment), at(best.way.line, segment + 1)];
    // Left is odd, as in house; a spot right on the centre line counts as odd.
    const odd = cross(towards(a, b), minus(spot, a)) >= 0;
    // At 52.5 m on the left this gives 2 × 3 + 1 = 7, the number house puts there.
    const number = 2 * Math.floor((best.from + along) / PLOT) + (odd ? 1 : 2);
    return inTown(best.street, `${best.street.name} ${number}`);
  }

  function reverse(point: Point, label?: 'street') {
    const spot = spotOf(point);
    // Falls back in steps: a street within 70 m, a landmark within 450 m, then the bare
    // coordinates. There is always some text.
    const address = addressAt(spot, label !== 'street') ?? nearLandmark(spot) ?? barePoint(point);
    return {address, in_service_area: served(spot)};
  }

  function nearLandmark(spot: Spot): string | null {
    const near = landmarks
      .map(place => ({name: place.name, off: distance(place.spot, spot)}))
      .filter(({off}) => off < 450)
      .sort((a, b) => a.off - b.off)[0];
    return near ? `Точка до ${near.name}` : null;
  }

  // A wide place asks for the drop-off to be confirmed. Any other gets a separate drop-off on a
  // named street when the walk from there is over 30, its distance given as a quarter more than
  // the straight line: 80 m becomes 100. A false condition spreads to no fields at all.
  const placeResult = (place: Place): FoundPlace => {
    const foothold = roads.nearest(place.spot, 400, way => way.name !== '');
    const walk = foothold ? roads.beside(foothold) : 0;
    const address = addressAt(place.spot, true, 300);
    return {
      ...pointOf(place.spot),
      name: place.name,
      address: address ? `${place.name}, ${address}` : place.name,
      source: 'osm',
      provenance: {coordinate_basis: 'object_centroid', source_url: sourceOf(place.id)},
      ...(place.wide && {confirm_dropoff_on_map: true}),
      ...(!place.wide &&
        foothold &&
        walk > 30 && {
          dropoff_access: {
            ...pointOf(foothold.spot),
            address: [place.name, addressAt(foothold.spot, true)].filter(Boolean).join(' · '),
            label: foothold.segment.way.name,
            walking_distance_m: Math.round(foothold.off * 1.25),
            entrance: pointOf(place.spot),
          },
        }),
    };
  };

  const streetResult = (street: Street, number: string | null): FoundPlace | null => {
    const spot = number ? house(street, Number.parseInt(number, 10)) : null;
    // A house that does not exist gives nothing, and not the middle of its street.
    if (number && !spot) return null;
    // Finds the piece that holds the halfway point. With pieces of 100 and 300 m that point is at
    // 200 m, so 100 m into the second.
    const middle = street.pieces.find(({from, length}) => street.length / 2 <= from + length) ?? at(street.pieces, 0);
    const {spot: half} = alongLine(middle.way.line, street.length / 2 - middle.from);
    return {
      ...pointOf(spot ?? half),
      address: inTown(street, spot ? `${street.name} ${number}` : street.name),
      source: 'osm',
      provenance: {
        coordinate_basis: spot ? 'address' : 'street_segment',
        source_url: sourceOf(middle.way.id * 10 + 2),
      },
    };
  };

  const entries: Entry[] = [
    ...[...streets.values()].map(street => ({
      words: wordsOf(`${street.town} ${street.name}`),
      weight: street.town ? 60 : 22 - Math.min(20, street.length / 150),
      far: !served(alongLine(at(street.pieces, 0).way.line, 0).spot),
      result: (number: string | null) => streetResult(street, number),
      takesHouse: true,
    })),
    ...uniquePlaces(places).map(place => ({
      words: wordsOf(place.name),
      weight: place.subclass === 'bus_stop' ? 55 : place.rank + 20 * Number(place.rank > 3),
      far: !served(place.spot),
      result: () => placeResult(place),
      takesHouse: false,
    })),
    ...[...DISTRICTS.filter(({place}) => place !== 'neighbourhood'), ...VILLAGES].map(town => {
      const [lng, lat] = town.at;
      const spot = spotAt(lng, lat);
      const name = 'radius' in town ? `${town.place === 'town' ? 'гр.' : 'с.'} ${town.name}` : `кв. ${town.name}`;
      return {
        words: wordsOf(name),
        weight: 4,
        far: !served(spot),
        result: (): FoundPlace => ({
          ...pointOf(roads.nearest(spot)?.spot ?? spot),
          name: town.name,
          address: name,
          source: 'osm',
          provenance: {
            coordinate_basis: 'object_centroid',
            source_url: sourceOf(Math.round(spot[0] + 90_000) * 1000 + 1),
          },
          confirm_dropoff_on_map: true,
        }),
        takesHouse: false,
      };
    }),
  ];

  function search(query: string, purpose: 'pickup' | 'destination', explicit: boolean): FoundPlace[] {
    const asked = wordsOf(query);
    if (!asked.length) return [];
    const last = at(asked, -1);
    // A last word such as 12 or 12a may be a house number, but not when it is the only word. Its
    // letter stays in the address, while the spot is that of plain 12.
    const number = asked.length > 1 && /^\d+[a-z]?$/.test(last) ? last : null;
    const found: {rank: number; make: () => FoundPlace | null}[] = [];
    for (const entry of entries) {
      if (entry.far && !explicit) continue;
      // All words are tried as a name first, since a name may end in a number itself. Only when
      // that fails is the last word taken for a house.
      const whole = match(asked, entry.words);
      if (whole !== null) {
        found.push({rank: whole + entry.weight, make: () => entry.result(null)});
        continue;
      }
      const named = number && entry.takesHouse ? match(asked.slice(0, -1), entry.words) : null;
      // The 40 off lifts an exact address above looser matches: a street weighing 12 comes to -28.
      if (named !== null) found.push({rank: named + entry.weight - 40, make: () => entry.result(number)});
    }
    const results: FoundPlace[] = [];
    for (const {make} of found.sort((a, b) => a.rank - b.rank)) {
      const result = make();
      // An entry without a result does not use up one of the eight places.
      if (!result) continue;
      const {dropoff_access: _, ...plain} = result;
      results.push(purpose === 'pickup' ? plain : result);
      if (results.length === 8) break;
    }
    return results;
  }

  return {search, reverse, addressAt};
}

const barePoint = ({lat, lng}: Point) => `Избрана точка: ${lat.toFixed(5)}, ${lng.toFixed(5)}`;

/** The record of mapped data behind an id whose last digit tells its kind. */
const sourceOf = (id: number) =>
  `https://www.openstreetmap.org/${['node', 'node', 'way', 'relation'][id % 10] ?? 'node'}/${Math.floor(id / 10)}`;

/**
 * Keeps the first of each name, which leaves one of the two stops that face each other. Set.add
 * returns the set, so the filter takes it as true.
 */
function uniquePlaces(places: readonly Place[]): Place[] {
  const names = new Set<string>();
  return places.filter(({name}) => !names.has(name) && names.add(name));
}

/** 0 for the same words, more the less they say; null when a word is not found. */
function match(asked: readonly string[], words: readonly string[]): number | null {
  // Each word left unsaid costs 14, the start of a word 12, a word out of its place 6. Asking
  // "vaz" for "ivan vazov" comes to 14 + 12 + 6 = 32, and "ivan" to 14.
  let rank = Math.max(0, words.length - asked.length) * 14;
  for (const [i, word] of asked.entries()) {
    const index = words.findIndex(each => each.startsWith(word));
    if (index < 0) {
      // Letters from inside a word count only from four on, and cost 45.
      if (word.length < 4 || !words.some(each => each.includes(word))) return null;
      rank += 45;
      continue;
    }
    rank += words[index] === word ? 0 : 12;
    if (index !== i) rank += 6;
  }
  return rank;
}

const LATIN: Record<string, string> = {
  ...{а: 'a', б: 'b', в: 'v', г: 'g', д: 'd', е: 'e', ж: 'zh', з: 'z', и: 'i', й: 'y', к: 'k', л: 'l', м: 'm', н: 'n'},
  ...{о: 'o', п: 'p', р: 'r', с: 's', т: 't', у: 'u', ф: 'f', х: 'h', ц: 'ts', ч: 'ch', ш: 'sh', щ: 'sht', ъ: 'a'},
  ...{ь: 'y', ю: 'yu', я: 'ya'},
};
/**
 * Tested before spellings are levelled, so these stand as typed: "ulitsa" would be "ulica" by
 * then.
 */
const NOISE =
  /^(ul|ulitsa|bul|bulevard|blvd|boulevard|street|str|st|pl|ploshtad|gr|s|kv|kvartal|zhk|jk|nomer|no|n|do|i)$/;
const NUMBERS: Record<string, string> = {parvi: '1', vtori: '2', treti: '3', shesti: '6', sedmi: '7', osmi: '8'};

/** Words as people type them, Cyrillic or Latin, brought to one spelling. */
function wordsOf(text: string): string[] {
  // The order matters. Endings of numbers go first, so that "6ti" becomes 6 before "6t" is read as
  // "st". Doubled letters go last, as earlier steps can create them. "Цар", "tsar" and "tzar" all
  // end as "car". A letter missing from LATIN splits the word.
  return text
    .toLowerCase()
    .replace(/\p{Script=Cyrillic}/gu, letter => LATIN[letter] ?? letter)
    .replace(/(\d)-?(ti|ri|vi|mi|ya|ta|va|ma|th|rd|st|nd)\b/g, '$1')
    .split(/[^a-z0-9]+/)
    .filter(word => word && !NOISE.test(word))
    .map(word => NUMBERS[word] ?? word)
    .map(word =>
      word
        .replace(/sht|6t/g, 'st')
        .replace(/zh/g, 'j')
        .replace(/ts|tz/g, 'c')
        .replace(/w/g, 'v')
        .replace(/q/g, 'ia')
        .replace(/y/g, 'i')
        .replace(/ph/g, 'f')
        .replace(/x/g, 'ks')
        .replace(/kh/g, 'h')
        .replace(/ou/g, 'u')
        .replace(/([a-z])\1+/g, '$1'),
    );
}
