/** Transforms in place, between samples and the waves that they are made of. */
export type Fourier = {
  forward(real: Float64Array, imaginary: Float64Array): void;
  inverse(real: Float64Array, imaginary: Float64Array): void;
};

/** For arrays of `size` numbers, which is a power of two. All tables are made here, so that no sound waits for memory. */
export function createFourier(size: number): Fourier {
  const cosines = Float64Array.from({ length: size / 2 }, (_, k) => Math.cos((2 * Math.PI * k) / size));
  const sines = Float64Array.from({ length: size / 2 }, (_, k) => Math.sin((2 * Math.PI * k) / size));
  const bits = Math.log2(size);
  const mirrored = Uint32Array.from({ length: size }, (_, place) => {
    let mirror = 0;
    for (let bit = 0; bit < bits; bit += 1) mirror |= ((place >> bit) & 1) << (bits - 1 - bit);
    return mirror;
  });

  function swap(numbers: Float64Array): void {
    for (let place = 0; place < size; place += 1) {
      const other = mirrored[place] as number;
      if (other <= place) continue;
      const kept = numbers[place] as number;
      numbers[place] = numbers[other] as number;
      numbers[other] = kept;
    }
  }

  function forward(real: Float64Array, imaginary: Float64Array): void {
    swap(real);
    swap(imaginary);
    for (let half = 1; half < size; half *= 2) {
      const step = size / (2 * half);
      for (let start = 0; start < size; start += 2 * half) {
        for (let k = 0; k < half; k += 1) {
          const cosine = cosines[k * step] as number;
          const sine = sines[k * step] as number;
          const low = start + k;
          const high = low + half;
          const turnedReal = (real[high] as number) * cosine + (imaginary[high] as number) * sine;
          const turnedImaginary = (imaginary[high] as number) * cosine - (real[high] as number) * sine;
          real[high] = (real[low] as number) - turnedReal;
          imaginary[high] = (imaginary[low] as number) - turnedImaginary;
          real[low] = (real[low] as number) + turnedReal;
          imaginary[low] = (imaginary[low] as number) + turnedImaginary;
        }
      }
    }
  }

  return {
    forward,
    inverse(real, imaginary) {
      // with both parts changed over, the way there is the way back
      forward(imaginary, real);
      for (let place = 0; place < size; place += 1) {
        real[place] = (real[place] as number) / size;
        imaginary[place] = (imaginary[place] as number) / size;
      }
    },
  };
}
