/* make_page OUT.pdf [PAGES [full]] : writes the page that all figures of the road name, 24 x 36 inch, DeviceRGB.
 * Contents: headline and body text (base-14 fonts), three smooth shadings, a row of solid
 * patches, and one photograph-like picture (6000 x 6000, JPEG q92, 4:4:4) on 20 x 20 inch: 43 % of it is white.
 * "full": the picture covers the whole page. The same bytes come out on every run (fixed seed, same libjpeg). */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <stdint.h>
#include <math.h>
#include <jpeglib.h>

/* Builds the picture and the page's drawing commands in memory, then writes them as a PDF, noting
   each object's offset for the cross-reference table at the end. The picture and the words draw
   from this one random state, so a change in the number or order of draws changes all that
   follows. The objects refer to each other by fixed numbers, so those up to 10 must be written in
   the order in which they stand. */
static uint32_t rs = 12345;
/* A xorshift generator: its state must never be set to 0, as it would then stay 0. */
static uint32_t rnd(void) { rs ^= rs << 13; rs ^= rs >> 17; rs ^= rs << 5; return rs; }

#define N 6000
/* Indices wrap at 128 and the interpolation also reads the next point, so 129 points a side are
   needed at least. */
static float lat[4][9][130][130];          /* plane, octave, lattice */

static unsigned char *photo(unsigned long *len)
{
    for (int p = 0; p < 4; p++) for (int o = 0; o < 9; o++)
        for (int y = 0; y < 130; y++) for (int x = 0; x < 130; x++)
            lat[p][o][y][x] = (rnd() & 0xffff) / 65535.0f - 0.5f;
    struct jpeg_compress_struct c; struct jpeg_error_mgr e;
    c.err = jpeg_std_error(&e); jpeg_create_compress(&c);
    /* The library allocates the buffer and sets buf and *len for good only when compression
       finishes. The caller owns the result. */
    unsigned char *buf = NULL; *len = 0; jpeg_mem_dest(&c, &buf, len);
    c.image_width = c.image_height = N; c.input_components = 3; c.in_color_space = JCS_RGB;
    jpeg_set_defaults(&c); jpeg_set_quality(&c, 92, TRUE);
    /* Must follow jpeg_set_defaults, which would set the luminance back to the usual 2 x 2 and
       halve the colour resolution. */
    c.comp_info[0].h_samp_factor = c.comp_info[0].v_samp_factor = 1;
    jpeg_start_compress(&c, TRUE);
    unsigned char *row = malloc(N * 3); float *acc = malloc(sizeof(float) * N * 4);
    for (int y = 0; y < N; y++) {
        memset(acc, 0, sizeof(float) * N * 4);
        for (int o = 0; o < 8; o++) {
            /* Each octave halves the cell and divides the strength by 1.8: octave 0 has cells of
               3000 pixels and strength 230, octave 7 cells of about 23 pixels. */
            float cell = (float)N / (2 << o), amp = 230.0f / powf(1.8f, o);   /* 1/f, as in photographs */
            /* Splits the position into a lattice index and a fraction, whose smooth curve is flat
               at both ends, so no creases show at cell borders. Only octave 7 goes beyond 127: its
               last index, 255, wraps to 127. */
            float fy = y / cell; int iy = (int)fy; fy -= iy; fy = fy * fy * (3 - 2 * fy); iy %= 128;
            for (int p = 0; p < 4; p++) {
                /* The colour planes get 35 % of the strength, so the three channels mostly rise
                   and fall together and the colours stay muted. */
                float a = p == 3 ? amp : amp * 0.35f;                    /* plane 3 = common luminance */
                for (int x = 0; x < N; x++) {
                    float fx = x / cell; int ix = (int)fx; fx -= ix; fx = fx * fx * (3 - 2 * fx); ix %= 128;
                    const float *l0 = lat[p][o][iy] + ix, *l1 = lat[p][o][iy + 1] + ix;
                    float t = l0[0] + (l0[1] - l0[0]) * fx, b = l1[0] + (l1[1] - l1[0]) * fx;
                    acc[p * N + x] += a * (t + (b - t) * fy);
                }
            }
        }
        for (int x = 0; x < N; x++) {
            /* The sum of two draws lies between -255 and 255 and is mostly near 0, which gives
               grain of at most about 18 levels, the same for all three channels. */
            float grain = ((int)(rnd() & 255) + (int)(rnd() & 255) - 255) * 0.07f;
            for (int p = 0; p < 3; p++) {
                float v = 128 + acc[3 * N + x] + acc[p * N + x] + grain;
                /* Clamped before the cast, because converting a float outside the range of
                   unsigned char is undefined. */
                row[x * 3 + p] = v < 0 ? 0 : v > 255 ? 255 : (unsigned char)v;
            }
        }
        JSAMPROW r = row; jpeg_write_scanlines(&c, &r, 1);
    }
    jpeg_finish_compress(&c); jpeg_destroy_compress(&c); free(row); free(acc);
    return buf;
}

static char cs[4 << 20]; static size_t cl;
/* Each call writes over the terminating zero of the one before. cl grows by the length the text
   needs, so the whole content has to stay below 4 MiB. */
#define P(...) (cl += snprintf(cs + cl, sizeof cs - cl, __VA_ARGS__))
/* Words of 2 to 9 letters. The product of two draws favours small indices and so the frequent
   letters: 13 and 13 give index 6, an s. No parentheses occur, so the text needs no escaping in a
   PDF string. */
static void word(void) { int n = 2 + rnd() % 8; while (n--) P("%c", "etaoinshrdlucmfwypvbgkjqxz"[(rnd() % 26) * (rnd() % 26) / 26]); }

int main(int argc, char **argv)
{
    if (argc < 2) return fprintf(stderr, "use: make_page OUT.pdf [PAGES [full]]\n"), 2;
    const int pages = argc > 2 ? atoi(argv[2]) : 1, full = argc > 3;
    unsigned long jl; unsigned char *jpg = photo(&jl);
    if (full) P("q 1728 0 0 2592 0 0 cm /Im Do Q\n");
    /* 6000 pixels on 1440 points, or 20 inches, make 300 dpi. */
    P("q 1440 0 0 1440 144 860 cm /Im Do Q\n");
    P("q 144 690 1440 140 re W n /S1 sh Q\n");
    P("q 144 600 700 70 re W n /S2 sh Q\n");
    P("q 884 600 700 70 re W n /S3 sh Q\n");
    /* The bits of i switch red, green and blue: 5 gives magenta. From 8 on red has half its
       strength, so 9 is a dark red. */
    for (int i = 0; i < 12; i++)
        P("%g %g %g rg %d 545 110 40 re f\n", (i & 1) * (i < 8 ? 1 : .5), ((i >> 1) & 1) * 1.0, ((i >> 2) & 1) * 1.0, 144 + i * 120);
    P("0 0 0 rg BT /F2 150 Tf 144 2440 Td (Standard test page) Tj ET\n");
    P("0.7 0.1 0.1 rg BT /F1 60 Tf 144 2340 Td (24 x 36 inch, gradients, noise and text) Tj ET\n0 0 0 rg\n");
    for (int col = 0; col < 5; col++) {                 /* body text, 5 columns of 9 pt */
        P("BT /F1 9 Tf 11 TL %d 520 Td\n", 144 + col * 292);
        for (int l = 0; l < 42; l++) { P("("); for (int w = 0; w < 9; w++) { word(); P(" "); } P(") Tj T*\n"); }
        P("ET\n");
    }
    FILE *f = fopen(argv[1], "wb"); if (!f) return perror(argv[1]), 1;
    /* Indexed by object number from 1. PAGES pages need PAGES + 9 objects, so at most 1014 pages
       fit. */
    long off[1024]; int n = 0;
    fprintf(f, "%%PDF-1.4\n%%\xe2\xe3\xcf\xd3\n");
#define OBJ (off[++n] = ftell(f), fprintf(f, "%d 0 obj\n", n))
    OBJ; fprintf(f, "<</Type/Catalog/Pages 2 0 R>>\nendobj\n");
    OBJ; fprintf(f, "<</Type/Pages/Kids[3 0 R");
    /* The first page is object 3 and further ones follow the ten fixed objects: three pages are 3,
       11 and 12. */
    for (int i = 1; i < pages; i++) fprintf(f, " %d 0 R", 10 + i);
    fprintf(f, "]/Count %d>>\nendobj\n", pages);
#define PAGE fprintf(f, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 1728 2592]/Contents 4 0 R/Resources<<" \
        "/XObject<</Im 5 0 R>>/Font<</F1 6 0 R/F2 7 0 R>>/Shading<</S1 8 0 R/S2 9 0 R/S3 10 0 R>>>>>>\nendobj\n")
    OBJ; PAGE;
    OBJ; fprintf(f, "<</Length %zu>>\nstream\n", cl); fwrite(cs, 1, cl, f); fprintf(f, "\nendstream\nendobj\n");
    OBJ; fprintf(f, "<</Type/XObject/Subtype/Image/Width %d/Height %d/BitsPerComponent 8/ColorSpace/DeviceRGB"
        "/Filter/DCTDecode/Length %lu>>\nstream\n", N, N, jl); fwrite(jpg, 1, jl, f); fprintf(f, "\nendstream\nendobj\n");
    OBJ; fprintf(f, "<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>\nendobj\n");
    OBJ; fprintf(f, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>\nendobj\n");
/* Joins string literals into a printf format, so its arguments must be literals without a percent
   sign. */
#define F2(a, b) "<</FunctionType 2/Domain[0 1]/N 1/C0[" a "]/C1[" b "]>>"
    OBJ; fprintf(f, "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[144 0 1584 0]/Function<</FunctionType 3/Domain[0 1]"
        "/Bounds[.1667 .3333 .5 .6667 .8333]/Encode[0 1 0 1 0 1 0 1 0 1 0 1]/Functions["
        F2("1 0 0", "1 1 0") F2("1 1 0", "0 1 0") F2("0 1 0", "0 1 1") F2("0 1 1", "0 0 1") F2("0 0 1", "1 0 1") F2("1 0 1", "1 0 0")
        "]>>>>\nendobj\n");
    OBJ; fprintf(f, "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[144 0 844 0]/Function" F2("0 0 0", "1 1 1") ">>\nendobj\n");
    /* The centre is that of the 700 x 70 box, and the radius of 352 just reaches its corners,
       which are 351.7 away. */
    OBJ; fprintf(f, "<</ShadingType 3/ColorSpace/DeviceRGB/Coords[1234 635 0 1234 635 352]/Function" F2("1 .95 .8", "0 .2 .4") ">>\nendobj\n");
    for (int i = 1; i < pages; i++) { OBJ; PAGE; }
    long x = ftell(f);
    fprintf(f, "xref\n0 %d\n0000000000 65535 f \n", n + 1);
    /* Every entry must be exactly 20 bytes long, including the space before the line feed, as
       readers find entries by their position. */
    for (int i = 1; i <= n; i++) fprintf(f, "%010ld 00000 n \n", off[i]);
    fprintf(f, "trailer\n<</Size %d/Root 1 0 R>>\nstartxref\n%ld\n%%%%EOF\n", n + 1, x);
    /* Buffered data may fail to reach the disk only here, so the result of closing decides the
       exit code. */
    return fclose(f) != 0;
}
